import type { PageView, Sender, ShellWindow } from '#shell/types/index.ts';
import { isFrontendAddress } from './frontend-origin.ts';
import type { BridgeSurfaces } from './surfaces.ts';

export interface SenderChecks {
  /** The strictest one: a UI page, of the UI's origin, in a surface of ours. */
  isAuthorizedBridgeSender(sender: Sender): boolean;
  /** The UI page of a workspace window. */
  isWorkspaceWindowSender(sender: Sender): boolean;
  /** Whether a page of ours shows the UI right now, and may therefore be told things. */
  isTrustedFrontendContents(view: PageView | undefined): boolean;
  /** All of which that holds now, the current window's page first. */
  trustedPages(): readonly PageView[];
}

export function createSenderChecks(surfaces: BridgeSurfaces): SenderChecks {
  /**
   * Whether a message may use the bridge. The page may have moved on since: what counts is the document that
   * sent the message.
   */
  function isAuthorizedBridgeSender(sender: Sender): boolean {
    return (
      isOwnSurface(sender.view) &&
      sender.frame === sender.view.mainFrame &&
      isFrontendAddress(sender.origin, surfaces.frontendUrl)
    );
  }

  function isWorkspaceWindowSender(sender: Sender): boolean {
    return (
      isAuthorizedBridgeSender(sender) &&
      surfaces.workspaceWindows.some((window) => ownsIpcSender(window, sender))
    );
  }

  function isTrustedFrontendContents(view: PageView | undefined): boolean {
    return (
      view !== undefined && isOwnSurface(view) && isFrontendAddress(view.state.url, surfaces.frontendUrl)
    );
  }

  function isOwnSurface(view: PageView): boolean {
    return !view.state.closed && ownPages().includes(view);
  }

  function trustedPages(): readonly PageView[] {
    const { currentWindow } = surfaces;
    const pages = new Set(currentWindow ? [currentWindow.page, ...ownPages()] : ownPages());
    return [...pages].filter(isTrustedFrontendContents);
  }

  function ownPages(): readonly PageView[] {
    const { workspaceWindows, voiceOverlay, internalDocuments } = surfaces;
    const windows = voiceOverlay ? [...workspaceWindows, voiceOverlay] : workspaceWindows;
    return [...windows.map((window) => window.page), ...internalDocuments];
  }

  return Object.freeze({
    isAuthorizedBridgeSender,
    isWorkspaceWindowSender,
    isTrustedFrontendContents,
    trustedPages,
  });
}

/** Whether the message comes from the owner's own living page, and not from a frame inside it. */
export function ownsIpcSender(owner: ShellWindow | PageView | undefined, sender: Sender): boolean {
  const page = owner && 'page' in owner ? owner.page : owner;
  return page !== undefined && !page.state.closed && page === sender.view && sender.frame === page.mainFrame;
}
