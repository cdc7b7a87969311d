import { BLANK_URL } from '#shared/tabs/addresses.ts';
import type {
  BrowserComposerFacts,
  BrowserEpochName,
  BrowserPageResources,
  BrowserPageSessionFeature,
  BrowserPageSessionSnapshot,
  BrowserPageSessionState,
} from '../../../contracts/tabs/pages/browser-page-session.ts';
import { createObservableStore } from '../../core/observable-store.ts';
import { TypedAddresses } from './typed-addresses.ts';

const INITIAL: BrowserPageSessionSnapshot = {
  retainedTaskPresentation: null,
  browserViewSuspendedForOverlay: false,
  browserFullscreen: false,
  browserPanelVisible: false,
  directBrowseMode: false,
  browserLoadFailure: null,
  browserOverlayEpoch: 0,
  tabCloseEpoch: 0,
  activeBrowserViewId: null,
  activeBrowserIncognito: false,
  openingBrowserPage: null,
  pendingAddressEntry: null,
  browserOpening: false,
  workspaceNavigationEpoch: 0,
  currentBrowserUrl: '',
  browserLoading: false,
  currentBrowserFavicon: '',
  activeSavedAppIdOverride: '',
  openBrowserPageState: [],
  draggingBrowserPageId: null,
  homeTabClosed: false,
  homeTabMinimized: false,
  pendingBrowserNavigationUrl: '',
  pendingBrowserNavigationEpoch: null,
  browserTabActivationDepth: 0,
  dragBrowserPageOrder: null,
  browserTabOrder: [],
  suppressBrowserTabClickUntil: 0,
  preferencesRoute: 'preferences',
  agentBuilderDraftId: '',
  agentBuilderTitle: 'Agent Builder',
};

export const browserPageSession: BrowserPageSessionFeature = {
  createState: createBrowserPageSessionState,
  browserComposerAccess,
  isAppearancePage,
};

export function createBrowserPageSessionState(): BrowserPageSessionState {
  const store = createObservableStore(INITIAL);
  const listedPage = (pageId: string | null | undefined) =>
    store.snapshot().openBrowserPageState.find(({ id }) => id === pageId);
  const resources: BrowserPageResources = Object.freeze({
    browserViewCache: new Map(),
    browserLinkReturnTasks: new Map(),
    browserLinkReturnPages: new Map(),
    openingSignIns: new Set<Promise<unknown>>(),
    linkedPageOpeners: new Map(),
    browserTabTitleOverrides: new Map(),
    typedAddresses: new TypedAddresses((tabId) => listedPage(tabId)?.incognito === true),
    browserPreparedExecutions: new WeakSet(),
    pendingAppSaveIntents: new Map(),
    pendingAppSaveTimers: new Map(),
    addressedTabIds: new Set<string>(),
    closingBrowserTabIds: new Set<string>(),
    exitingBrowserTabIds: new Set<string>(),
  });

  function watchEpoch(name: BrowserEpochName): () => boolean {
    const seen = store.snapshot()[name];
    return () => store.snapshot()[name] === seen;
  }

  return Object.freeze({
    ...store,
    resources,
    setBrowserPanelVisible(visible: unknown) {
      store.patch({ browserPanelVisible: Boolean(visible) });
    },
    isBrowserPanelVisible: () => store.snapshot().browserPanelVisible,
    beginEpoch(name: BrowserEpochName) {
      store.patch({ [name]: store.snapshot()[name] + 1 });
      return watchEpoch(name);
    },
    watchEpoch,
    listedPage,
    isBlank(pageId: string) {
      const listed = listedPage(pageId);
      return listed?.url === BLANK_URL && !listed.loading && !resources.addressedTabIds.has(pageId);
    },
    isPageShown(pageId: string) {
      const { activeBrowserViewId, browserPanelVisible } = store.snapshot();
      return browserPanelVisible && activeBrowserViewId === pageId;
    },
    async openingSignIn<Result>(opening: Promise<Result>) {
      resources.openingSignIns.add(opening);
      try {
        return await opening;
      } finally {
        resources.openingSignIns.delete(opening);
      }
    },
    forgetPage: (pageId: string) => forgetPage(resources, pageId),
  });
}

function forgetPage(resources: BrowserPageResources, pageId: string): void {
  clearTimeout(resources.pendingAppSaveTimers.get(pageId)?.timer);
  resources.pendingAppSaveTimers.delete(pageId);
  resources.pendingAppSaveIntents.delete(pageId);
  resources.browserLinkReturnTasks.delete(pageId);
  resources.browserLinkReturnPages.delete(pageId);
  resources.linkedPageOpeners.delete(pageId);
  resources.browserTabTitleOverrides.delete(pageId);
  resources.typedAddresses.delete(pageId);
  for (const leadingToPages of [resources.browserLinkReturnPages, resources.browserViewCache])
    for (const [key, id] of leadingToPages) if (id === pageId) leadingToPages.delete(key);
}

function browserComposerAccess(facts: BrowserComposerFacts) {
  const { browser, internalDocumentKind } = facts;
  const { selectedTabDocumentKind: kind, browserDocumentOwner: owner } = facts.workspace;
  const isHome = !internalDocumentKind && kind === 'home' && owner === 'none';
  const isTaskPage = owner === 'task' && !['home', 'internal', 'workspace'].includes(kind);
  const isPage =
    !internalDocumentKind &&
    (kind === 'web' || isTaskPage || (kind === 'internal' && isAppearancePage(browser)));
  const isAgentBuilder =
    internalDocumentKind === 'agent-builder' &&
    browser.preferencesRoute === 'agent-builder' &&
    browser.agentBuilderDraftId !== '';

  const visible = facts.panelVisible && (isHome || isPage || isAgentBuilder);
  const hasPage = Boolean(browser.activeBrowserViewId || browser.openingBrowserPage);
  const available = visible && (isHome || isAgentBuilder || hasPage || !facts.embeddedBrowserAvailable);
  return Object.freeze({ visible, available });
}

function isAppearancePage({ currentBrowserUrl }: Pick<BrowserPageSessionSnapshot, 'currentBrowserUrl'>) {
  const url = URL.parse(currentBrowserUrl);
  return url?.protocol === 'orvanta:' && url.host === 'preferences' && url.pathname === '/appearance';
}
