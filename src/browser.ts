// First, so that the styles of components come after it.
import './ui/theme.css';
import { connectBrowserHost } from '../host/browser.ts';
import { main } from './app/main.tsx';

// Only this file knows what stands in for a mobile host; another host brings an entry of its own.
connectBrowserHost();
void main();
