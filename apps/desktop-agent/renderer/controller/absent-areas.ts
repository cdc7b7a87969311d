import type {
  AssistantOperations,
  BrowserNavigationOperations,
  LocalAgentOperations,
  MusicOperations,
  OverlayOperations,
  RecordingOperations,
  SidebarOperations,
  TodoOperations,
  VoiceOperations,
  WidgetOperations,
  WorkflowLaunchOperations,
} from '../contracts/page-operations.ts';
import { feature } from './feature.ts';
import type { PageParts } from './page-parts.ts';

// What the page would ask of areas that nobody has built yet. An area that moves in takes its part from here.

const nothing = () => undefined;
const NO_FILES = 'Files can’t be attached yet, but you can paste text from them.';
const NO_BROWSER = 'The embedded browser is unavailable in this app build.';

export const absentSidebar: SidebarOperations = Object.freeze({
  isCollapsed: () => false,
  hasAutoCollapseReason: () => false,
  keepCollapsed: nothing,
  releaseFromAssistant: nothing,
});

export const absentOverlays: OverlayOperations = Object.freeze({
  closeToolbarPopovers: nothing,
  closeProfileMenu: nothing,
  closeTaskHistory: nothing,
  closeIntegrations: nothing,
  closeWorkflows: nothing,
});

export const absentWorkflows: WorkflowLaunchOperations = Object.freeze({ launchSavedWorkflow: nothing });
export const absentMusic: MusicOperations = Object.freeze({ playFromQuery: async () => undefined });
export const absentVoice: VoiceOperations = Object.freeze({ speakResult: nothing });
export const absentTodos: TodoOperations = Object.freeze({
  showOpenCount: nothing,
  updateExecutionState: async () => undefined,
  syncOwnedFromResult: async () => undefined,
});
export const absentRecording: RecordingOperations = Object.freeze({
  getRecordingState: () => ({ workflowRecordingAvailable: false }),
  recordedWorkflowLaunchMatch: async () => null,
  runRecordedWorkflow: async () => null,
});
export const absentWidgets: WidgetOperations = Object.freeze({
  showMusicExecution: nothing,
  showCalendarExecution: nothing,
});
export const absentLocalAgents: LocalAgentOperations = Object.freeze({});

/** Nobody should press a microphone that doesn't listen. */
export function hideVoiceControls(): void {
  const away = { style: { display: 'none' } };
  const { surfaceState } = window.OrvanRenderer;
  for (const id of ['start-voice', 'start-voice-mode'] as const) surfaceState('taskStarter').patch(id, away);
  for (const id of ['followup-voice', 'followup-voice-mode'] as const) {
    surfaceState('taskComposer').patch(id, away);
  }
}

/** Nor a button that only such an area could answer: to connect an account, record steps, control the music. */
export function hideUnansweredActions(): void {
  feature('conversation').setActionVisibility(({ action, authorizationUrl, continuation }) =>
    action ? action === 'grant_permission' : !authorizationUrl && !continuation,
  );
}

/** Nobody should attach a file that the agent cannot read, and learn it from the answer. */
export function refuseFiles({ lifetime }: PageParts): void {
  const attachments = feature('chatAttachments');
  attachments.setUnavailable(NO_FILES);
  for (const field of document.querySelectorAll('#start-command, #command')) {
    lifetime.listen(field, 'paste', ({ clipboardData }) => {
      // Copied text may come with a picture of itself, and is pasted as text.
      const isFile = clipboardData?.types.includes('Files') && !clipboardData.types.includes('text/plain');
      if (isFile) attachments.setError(NO_FILES);
    });
  }
}

/** Without a browser, the page still has to leave the one task for the other. */
export function createAbsentBrowser(page: PageParts): BrowserNavigationOperations {
  const { browser, workspace, view } = page.stores;

  async function refuse(): Promise<boolean> {
    feature('toast').show(NO_BROWSER);
    return false;
  }

  return Object.freeze({
    openShortcutUrl: refuse,
    openInAppBrowser: refuse,
    openNewBrowserTab: refuse,
    openWorkflowTeachingBrowser: refuse,
    scheduleLoginContinuationCheck: nothing,
    openTaskDocument: (taskId, options) =>
      page.history.restoreTaskHistory(taskId, { ...options, taskTab: true, reopenEvidence: false }),
    async closeInAppBrowser({ retainBrowserChrome = false } = {}) {
      const { selectedTabId } = workspace.snapshot();
      workspace.commitSurfacePresentation({
        committedTabId: selectedTabId || 'workspace',
        documentKind: 'workspace',
      });
      if (retainBrowserChrome) return;
      workspace.setHistoryTaskChromeOpen(false);
      browser.patch({ browserPanelVisible: false, directBrowseMode: false });
      view.app?.classList.remove('is-browsing');
    },
    activeBrowserPageIsIncognito: () => false,
    enterCompactBrowserTaskMode: nothing,
    syncEmbeddedBrowserBounds: nothing,
    renderOpenBrowserPages: nothing,
    showTaskRestoreError(_taskId, error) {
      feature('toast').show(error instanceof Error ? error.message : 'Could not restore this task.');
    },
    showDocument(address, title) {
      if (view.browserAddress && address !== null) view.browserAddress.value = address;
      if (view.browserPanelTitle) view.browserPanelTitle.textContent = title;
    },
    openLoginForExecution: (execution, title) => page.turns.openLoginForExecution(execution, title),
    prepareBrowserForResult: (result) => page.turns.prepareBrowserForResult(result),
    openExternalAuthorizationUrl: (url) => page.turns.openExternalAuthorizationUrl(url),
  } satisfies BrowserNavigationOperations);
}

/** The conversation beside a website; what the page asks about Home is answered here all the same. */
export function createAbsentAssistant(page: PageParts): AssistantOperations {
  const { task, workspace } = page.stores;

  function isDefaultHomeSurface(): boolean {
    const { primaryNavigation, selectedTabDocumentKind: kind } = workspace.snapshot();
    const isHome = kind === 'home' || (!kind && !task.snapshot().currentTaskId);
    return primaryNavigation === 'home' && isHome && !page.navigation.hasFullPageWorkspaceSurface();
  }

  return Object.freeze({
    isDefaultHomeSurface,
    isNewTaskComposerSurface: () => isDefaultHomeSurface() || task.snapshot().draftOpen,
    hasDirtySessionForHomeReturn: () => Boolean(task.snapshot().currentTaskId) || task.snapshot().draftOpen,
    currentTaskBelongsToBrowserView: () => false,
    pageChatUrl: () => '',
    showPageChat: nothing,
    updateAssistantDockVisibility: nothing,
    setBrowserComposerOpen: nothing,
  });
}
