/*
 * Registers core features as a side effect of being imported; each name can be registered once, a
 * second time throws. The toast and status roots are looked up at that moment, so they must
 * already be in the document.
 */
import { documentClickRouting } from './document-click-routing.ts';
import { createAnnouncements } from './notices/announcements.tsx';
import { homeActivity } from './notices/home-activity.ts';
import { createToast } from './notices/toast.tsx';
import { pageLifetime } from './page-lifetime.ts';
import { registerFeature } from './registry.ts';
import { workspaceTransition } from './workspace-transition.ts';

registerFeature('pageLifetime', pageLifetime);
registerFeature('workspaceTransition', workspaceTransition);
registerFeature('documentClickRouting', documentClickRouting);
registerFeature('toast', createToast(document.getElementById('toast-root')));
registerFeature('announcements', createAnnouncements(document.getElementById('status-root')));
registerFeature('homeActivity', homeActivity);
