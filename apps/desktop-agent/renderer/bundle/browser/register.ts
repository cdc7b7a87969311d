import { registerFeature } from '../core/registry.ts';
import { createBrowserPageSessionState } from './browser-page-session.ts';

registerFeature('browserPageSession', Object.freeze({ createState: createBrowserPageSessionState }));
