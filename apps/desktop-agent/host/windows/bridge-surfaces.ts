import type { BridgeSurfaces } from '../bridge/surfaces.ts';
import type { WorkspaceWindows } from './workspace-windows.ts';

/** The windows as the bridge sees them. */
export function bridgeSurfaces(workspace: WorkspaceWindows, frontendUrl: () => string): BridgeSurfaces {
  return Object.freeze({
    get frontendUrl() {
      return frontendUrl();
    },
    get currentWindow() {
      return workspace.current;
    },
    get workspaceWindows() {
      return workspace.registry.windows;
    },
    voiceOverlay: undefined,
    internalDocuments: [],
    activateWorkspaceWindow: workspace.activateWorkspaceWindow,
  });
}
