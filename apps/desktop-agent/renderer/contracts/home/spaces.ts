import type { HomeShortcut, UserSpace } from '#shared/home/contract.ts';
import type { DangerAction, DialogResult } from '../core/orvan-dialog.ts';
import type { SaveAppPage } from '../tabs/chrome/toolbar.ts';

/** What happens when a Space is gone: its tabs go to the destination, which is null for Work. */
export interface SpaceDeparture {
  readonly spaceId: string;
  readonly destinationId: string | null;
}

/** This window's tabs, as the deletion of a Space needs them. */
export interface SpaceTabs {
  idsIn(spaceId: string): readonly string[];
  /** False when the host refused. */
  move(tabId: string, spaceId: string | null): Promise<boolean>;
  /** Takes along whatever is still in the Space, and the window too when that shows it. */
  leave(departure: SpaceDeparture): Promise<void>;
}

export interface SpaceDeletionChoice {
  readonly mode: 'move' | 'delete';
  readonly destinationId: string;
}

export interface ArrivalFlight {
  /** Settles when it has reached the Space's button, or was given up. */
  land(spaceId: string): Promise<void>;
  cancel(): void;
}

/** What becomes of the apps when Spaces change, and how a new Space arrives. */
export interface SpacesFeature {
  /** Null without a place to start from, and for a user who wants little motion. */
  launchArrival(flight: {
    readonly from: DialogResult['originRect'];
    readonly color: string;
    readonly initial: string;
  }): ArrivalFlight | null;
  spaceDeleteConfirmation(space: UserSpace, tabCount: number): DangerAction;
  /** Gives the one sentence that says how it ended. */
  deleteSpaceWithContents(space: UserSpace, choice: SpaceDeletionChoice, tabs: SpaceTabs): Promise<string>;
  /** Has the other windows load Spaces, apps and folders again. */
  tellOtherWindows(departure?: SpaceDeparture): void;
  /** Gives the function that ends the subscription. */
  onChangeElsewhere(listener: (departure: SpaceDeparture | null) => void): () => void;
}

/** A web page as it is saved. */
export interface CurrentPage {
  readonly id: string;
  readonly url: string;
  readonly incognito: boolean;
  readonly title: string;
  readonly faviconUrl: string;
}

/** Saving a page as an app: the one on screen unless told. What the runtime refuses fails with its words. */
export interface SavedAppSaveFlow {
  /** What the Save button has to say about the page. */
  describePage(page?: CurrentPage): SaveAppPage;
  chooseSpaceForCurrentPageSave(): Promise<void>;
  saveCurrentPageToApps(
    where: { readonly spaceId: string; readonly folderId?: string },
    page?: CurrentPage,
  ): Promise<void>;
}

export interface SavedAppSaveFlowFeature {
  createSavedAppSaveFlow(currentPage: () => CurrentPage): SavedAppSaveFlow;
}

/** The toolbar's "Connected" button and its menu. */
export interface PersonalShortcutsFeature {
  configure(handlers: { onOpenShortcut(url: string): unknown; onManageConnections(): unknown }): void;
  /** Null hides the button. */
  render(shortcuts: readonly HomeShortcut[] | null): void;
}

export interface InviteFriendsFeature {
  open(): void;
  close(): void;
  /** Shown in the dialog while that is open, and announced. */
  setStatus(text: string): void;
}
