import type { TabsPagesContract } from '../../../contracts/tabs/pages/contract.ts';
import type { BundleArea } from '../../core/bundle-area.tsx';
import { createBrowserFallback } from './browser-fallback.tsx';
import { browserPageSession } from './browser-page-session.ts';
import { embeddedBrowserError } from './embedded-browser-error.ts';
import './browser-panel.css';

export const tabsPagesArea: BundleArea<TabsPagesContract> = {
  features: {
    browserPageSession: () => browserPageSession,
    browserFallback: () => createBrowserFallback(document.getElementById('browser-fallback-root')),
    embeddedBrowserError: () => embeddedBrowserError,
  },
};
