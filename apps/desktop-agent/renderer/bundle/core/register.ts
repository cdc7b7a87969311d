import { createAnnouncements } from './announcements.tsx';
import { documentClickRouting } from './document-click-routing.ts';
import { homeActivity } from './home-activity.ts';
import { pageLifetime } from './page-lifetime.ts';
import { registerFeature } from './registry.ts';
import { createToast } from './toast.tsx';
import { workspaceTransition } from './workspace-transition.ts';

registerFeature('pageLifetime', pageLifetime);
registerFeature('workspaceTransition', workspaceTransition);
registerFeature('documentClickRouting', documentClickRouting);
registerFeature('toast', createToast(document.getElementById('toast-root')));
registerFeature('announcements', createAnnouncements(document.getElementById('status-root')));
registerFeature('homeActivity', homeActivity);
