import './core/olderBrowsers.ts';
import './ui/translation.ts';
import './ui/theme.css';
import { connectPhoneOverlayHost } from '../host/phoneOverlay.ts';
import { bindPhoneOverlayMain } from './app/phoneOverlay.tsx';

connectPhoneOverlayHost();
bindPhoneOverlayMain();
