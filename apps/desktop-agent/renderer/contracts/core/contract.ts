import type { AnnouncementsFeature } from './announcements.ts';
import type { DocumentClickRoutingFeature } from './document-click-routing.ts';
import type { HomeActivityFeature } from './home-activity.ts';
import type { OrvanDialogFeature } from './orvan-dialog.ts';
import type { PageCoverFeature } from './page-cover.ts';
import type { PageLifetimeFeature } from './page-lifetime.ts';
import type { ToastFeature } from './toast.ts';
import type { WorkspaceTransitionFeature } from './workspace-transition.ts';
import type { WorkspaceViewFeature } from './workspace-view.ts';

/** The ground of the page: lifetime, workspace view, click routing, and the notices and the dialog that every area uses. */
export interface CoreContract {
  features: {
    pageLifetime: PageLifetimeFeature;
    workspaceTransition: WorkspaceTransitionFeature;
    workspaceView: WorkspaceViewFeature;
    documentClickRouting: DocumentClickRoutingFeature;
    pageCover: PageCoverFeature;
    toast: ToastFeature;
    announcements: AnnouncementsFeature;
    homeActivity: HomeActivityFeature;
    orvanDialog: OrvanDialogFeature;
  };
}
