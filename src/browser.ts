import './core/olderBrowsers.ts';
// First, so that the styles of components come after it.
import './ui/theme.css';
import { connectBrowserHost } from '../host/browser.ts';
import { main } from './app/main.tsx';

// Only the entry files know what stands in for a mobile host; another host brings entries of its own.
connectBrowserHost(async () => (await import('./app/deskTools.ts')).deskTools);
void main();
