import type { TabsPagesContract } from '../../../contracts/tabs/pages/contract.ts';
import { type BundleArea, stub } from '../../core/bundle-area.tsx';
import { createBrowserFallback } from './browser-fallback.tsx';
import { createBrowserPageSessionState } from './browser-page-session.ts';
import './browser-panel.css';

export const tabsPagesArea: BundleArea<TabsPagesContract> = {
  features: {
    browserPageSession: () => ({ createState: createBrowserPageSessionState }),
    browserFallback: () => createBrowserFallback(document.getElementById('browser-fallback-root')),
    embeddedBrowserError: stub,
  },
};
