/*
 * Registers two browser features as it loads: a session state factory, and a fallback built for
 * its root element.
 */
import { registerFeature } from '../core/registry.ts';
import { createBrowserFallback } from './browser-fallback.tsx';
import { createBrowserPageSessionState } from './browser-page-session.ts';

registerFeature('browserPageSession', Object.freeze({ createState: createBrowserPageSessionState }));
registerFeature('browserFallback', createBrowserFallback(document.getElementById('browser-fallback-root')));
