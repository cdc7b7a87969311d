import type { TabDocumentKind, WorkspaceState } from '../../contracts/globals/workspace-state.ts';

export interface RendererSurface {
  /** Makes a document that this page draws the one on screen; false when something newer took its place. */
  presentRenderer(document: {
    readonly tabId: string;
    readonly documentKind: TabDocumentKind;
  }): Promise<boolean>;
  /** A page still on its way to the screen no longer gets there. */
  invalidate(): void;
}

/** As long as the host lays no pages over this one, every document is there as soon as it is asked for. */
export function createRendererSurface(workspace: WorkspaceState): RendererSurface {
  return Object.freeze({
    async presentRenderer({ tabId, documentKind }: { tabId: string; documentKind: TabDocumentKind }) {
      workspace.commitSurfacePresentation({ committedTabId: tabId, documentKind });
      return true;
    },
    invalidate: () => undefined,
  });
}
