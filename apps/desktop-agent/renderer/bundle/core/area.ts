import type { CoreContract } from '../../contracts/core/contract.ts';
import { createOrvanDialog } from '../dialog/orvan-dialog.tsx';
import type { BundleArea } from './bundle-area.tsx';
import { tellOfCutText } from './cut-text.ts';
import { documentClickRouting } from './document-click-routing.ts';
import { createAnnouncements } from './notices/announcements.tsx';
import { homeActivity } from './notices/home-activity.ts';
import { createToast } from './notices/toast.tsx';
import { pageLifetime } from './page-lifetime.ts';
import { pageCover } from './popover/page-cover.ts';
import { feature } from './registry.ts';
import { keepUndoInField } from './undo-in-field.ts';
import { workspaceTransition } from './workspace-transition.ts';
import { releaseWorkspaceView, workspaceView } from './workspace-view.ts';

export const coreArea: BundleArea<CoreContract> = {
  features: {
    pageLifetime: () => pageLifetime,
    workspaceTransition: () => workspaceTransition,
    workspaceView: () => workspaceView,
    documentClickRouting: () => documentClickRouting,
    pageCover: () => pageCover,
    toast: () => createToast(document.getElementById('toast-root')),
    announcements: () => createAnnouncements(document.getElementById('status-root')),
    homeActivity: () => homeActivity,
    orvanDialog: () => createOrvanDialog(document.getElementById('orvan-dialog-root')),
  },
  // Features that are in the page from the start. A live region must be there before it has something to say.
  atStart: ['toast', 'announcements'],
  start(lifetime) {
    lifetime.add(releaseWorkspaceView);
    lifetime.add(keepUndoInField(document));
    lifetime.add(tellOfCutText(document, (message) => feature('toast').show(message)));
  },
};
