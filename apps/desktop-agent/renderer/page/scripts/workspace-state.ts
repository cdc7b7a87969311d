import { publish } from '../publish.ts';
import {
  BROWSER_DOCUMENT_OWNERS,
  TAB_DOCUMENT_KINDS,
  workspacePresentation,
} from '../workspace/tab-document.ts';
import { WorkspaceStateStore } from '../workspace/workspace-state-store.ts';

publish('OrvanWorkspaceState', {
  WorkspaceStateStore,
  TAB_DOCUMENT_KINDS,
  BROWSER_DOCUMENT_OWNERS,
  workspacePresentation,
});
