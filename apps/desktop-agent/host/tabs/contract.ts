import type { KeptTasks } from '#shared/tabs/kept-tasks.ts';
import type { PageView, ShellWindow } from '#shell/types/index.ts';
import type { TabArranging } from './arranging.ts';
import type { TabClosing } from './closing/closing.ts';
import type { TabMinimizing } from './closing/minimizing.ts';
import type { InternalDocuments } from './internal/internal-documents.ts';
import type { TabKeyboard } from './keyboard.ts';
import type { TabLinks } from './links.ts';
import type { TabDiscarding } from './memory/discarding.ts';
import type { TabNavigation } from './navigation.ts';
import type { TabOpening } from './opening.ts';
import type { PageList } from './page-list.ts';
import type { PageViews } from './page-views.ts';
import type { TabRestoring } from './session/restoring.ts';
import type { TabSession } from './session/tab-session.ts';
import type { TabShowing } from './showing.ts';
import type { SpareView } from './spare-view.ts';
import type { TabEvents } from './tab-events.ts';
import type { TabAttachments } from './tab-listeners.ts';
import type { TabLookup } from './tab-store.ts';

export type { UnsentTextWorld } from './closing/unsent-text.in-page.ts';
export { confirmClosing, holdsTypedText, isFilledIn } from './closing/unsent-text.ts';
export { afterStaying, letGoOfButtons, transferBrowserFocusToShell } from './keyboard.ts';
export { browserFileUrl } from './local-files.ts';
export type { SavedWindow, WindowPlace } from './session/saved-session.ts';
export type { SurfaceCoordinator } from './surface-coordinator.ts';
export {
  browserPageAllowsHtmlFullscreen,
  browserPageDestination,
  browserPageDetachDisposition,
  browserPageTitle,
  isSavedAppPage,
  type MinimizedTabRecord,
  type Tab,
} from './tab.ts';
export type { TabEvents } from './tab-events.ts';
export type { TabListener } from './tab-listeners.ts';
export { writeDocument } from './write-document.in-page.ts';

/** The tabs of all windows. An area attaches to them with `listen` and `addPageScript`, in its `connect`. */
export interface Tabs
  extends TabLookup,
    TabAttachments,
    PageList,
    TabOpening,
    TabNavigation,
    TabKeyboard,
    TabShowing,
    TabArranging,
    TabClosing,
    TabMinimizing,
    TabDiscarding,
    Pick<TabRestoring, 'restoreBrowserSessionState'>,
    Pick<
      TabSession,
      | 'suspendBrowserSessionSaves'
      | 'awaitedWindows'
      | 'otherWindowKeys'
      | 'windowIsBack'
      | 'keepTypedAddress'
      | 'noteWrittenBeside'
    >,
    Pick<PageViews, 'createBrowserView' | 'removeTab' | 'reviveMinimizedBrowserPage'>,
    Pick<TabLinks, 'presentLinkedBrowserPage' | 'openLinkFromInternalPage'>,
    Pick<SpareView, 'scheduleBrowserViewPoolRefill'> {
  /** The events of websites' tabs. Those of private tabs are raised only on the bus of their partition. */
  tabEvents(privatePartition?: string): TabEvents;
  /**
   * Makes a new window that shows the UI a home of tabs: its links open as tabs, and its tabs hide when its page is
   * replaced.
   */
  attachWindow(window: ShellWindow): void;
  readonly resolveInternalDocument: InternalDocuments['resolve'];
  /** The conversations in the strips of windows, by the windows' keys, also of those that have closed. */
  conversations(): KeptTasks;
  /** The tab whose page the view shows. */
  pageIdOf(view: PageView): string | undefined;
  /** Closes the tab whose page the view shows, as a page that closes itself does, or the view alone if it is none's. */
  closePageIn(view: PageView): Promise<void>;
  /** The views of tabs that show the UI, in tab order, of every window. The password manager is a page apart. */
  readonly internalDocuments: readonly PageView[];
  /**
   * Saves the tabs while all pages still exist, and nothing more until `restoreBrowserSessionState`. Fails with words
   * for the person.
   */
  saveTabs(): void;
}
