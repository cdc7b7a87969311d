import type {
  BrowserPageSessionSnapshot,
  BrowserPageSessionState,
} from '../../../contracts/tabs/pages/browser-page-session.ts';
import { createObservableStore } from '../../core/observable-store.ts';

const INITIAL: BrowserPageSessionSnapshot = {
  workspaceNavigationEpoch: 0,
  browserOverlayEpoch: 0,
  browserViewSuspendedForOverlay: false,
  browserPanelVisible: false,
  directBrowseMode: false,
  activeBrowserViewId: null,
  activeBrowserIncognito: false,
  currentBrowserUrl: '',
  openBrowserPageState: [],
  homeTabClosed: false,
  homeTabMinimized: false,
};

export function createBrowserPageSessionState(): BrowserPageSessionState {
  const store = createObservableStore(INITIAL);
  return Object.freeze({
    ...store,
    resources: Object.freeze({ browserPreparedExecutions: new WeakSet(), browserLinkReturnTasks: new Map() }),
    setBrowserPanelVisible(visible: unknown) {
      store.patch({ browserPanelVisible: Boolean(visible) });
    },
    isBrowserPanelVisible: () => store.snapshot().browserPanelVisible,
  });
}
