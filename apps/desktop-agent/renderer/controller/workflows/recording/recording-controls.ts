// Leads the user through teaching an automation: start, stop, save and test, all on one button.
import { errorCode, errorMessage, failureFacts } from '#shared/coded-error.ts';
import { BLANK_URL } from '#shared/tabs/addresses.ts';
import type { PageListEntry } from '#shared/tabs/pages.ts';
import type { WorkflowRecording } from '#shared/workflows/recording.ts';
import type { TaskOutput } from '../../../contracts/tasks/conversation/task-output.ts';
import type { TeachingOperations } from '../../../contracts/workflows/operations.ts';
import { brandText } from '../../../page/utilities/brand-text.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';
import { announceOutcome, tell, tellOfSaved } from './outcome.ts';
import {
  cardWording,
  ELSEWHERE,
  needsReview,
  type PendingRecording,
  type RecordingPhase,
} from './recording-state.ts';
import { saveAndTestPendingRecording, validateRecording } from './save-and-test.ts';

const IDLE = { name: 'idle' } as const;
const TEACH_LABELS = {
  idle: 'Record',
  teaching: 'Start recording',
  recording: 'Stop recording',
  pending: 'Save & test',
};
const SIGN_IN_FIRST =
  'Use the address bar above. When the account is ready, choose Start recording. Login details are not recorded.';

/** Under this name the host keeps that a recording was under way, so that the next page can tell of its loss. */
const UNSAVED = 'unsaved recording';
const LOST =
  'The automation that you were recording is lost, unless you had saved it already. Record it again from the start.';

const RECORDING = ['Recording automation', 'Demonstrate each step, then choose Stop.'] as const;

type RecordingUnderWay = Extract<RecordingPhase, { name: 'recording' }>;

/** One press of the button, with all that follows from it. */
interface Operation {
  /** Aborts when the recording is cancelled. */
  readonly signal: AbortSignal;
  /** The conversation of the task that owned the page at the press, whatever is on screen later. */
  readonly output: TaskOutput | null;
}

export function createRecordingControls(page: PageParts): TeachingOperations {
  const { browser, taskTabs } = page.stores;
  const status = () => feature('browserExecutionStatus');
  let isAvailable = false;
  let phase: RecordingPhase = IDLE;
  let underWay: AbortController | null = null;
  /**
   * Whether the page is being handed to a task. That takes it away for a moment, which must not end the
   * teaching that it is done for.
   */
  let isHandingOver = false;
  let drawn = '';

  function enter(next: RecordingPhase, title?: string, detail = ''): void {
    phase = next;
    if (title) status().setRecordingText(title, detail);
    const { name } = phase;
    const recording = name === 'recording';
    // A recording ends with this page. By this the next one knows of its loss.
    void window.orvanBrowser?.keepUnsentFields?.(UNSAVED, recording || name === 'pending' ? { name } : {});
    status().setFlags({
      isTeaching: name === 'teaching',
      isWorkflowActive: name !== 'idle',
      isRecording: recording,
    });
    status().setDiscardVisible(recording);
    const menu = feature('browserMoreMenuState');
    menu.setTeachPresentation({ label: TEACH_LABELS[name], recording, workflowControl: name !== 'idle' });
    feature('taskChatRecording').setTeachPresentation({ recording });
    updateToolbar();
  }

  function updateToolbar(): void {
    const taskContext = page.browser.taskOwnsBrowserDocument();
    page.browser.updateBrowserToolbarActions({ taskContext, recordingContext: phase.name !== 'idle' });
  }

  /** The task that has the page, or else the page: a test may have brought another one beside the task. */
  const placeOf = (viewId: string) => taskTabs.ownerOfNative(viewId) || viewId;
  const isOnOwnPage = () => phase.name !== 'pending' || phase.place === placeOf(shownPageId(page));

  /**
   * Whether another recording can begin. An automation whose test waits for the user in another tab is saved,
   * and keeps nobody from that.
   */
  const mayStartAnew = () =>
    phase.name === 'idle' ||
    (phase.name === 'pending' && Boolean(phase.savedWorkflowId) && !underWay && !isOnOwnPage());

  function renderCard(): void {
    feature('browserMoreMenuState').setRecordCurrentIdle(mayStartAnew());
    const { directBrowseMode, activeBrowserIncognito, activeBrowserViewId } = browser.snapshot();
    const isOffered = isAvailable && directBrowseMode && isOnOwnPage();
    const place = page.browser.taskOwnsBrowserDocument() ? 'task' : 'ask';
    const isBusy = underWay !== null;
    const isElsewhere = phase.name === 'recording' && !isRecorded(page, phase.pageId);
    if (phase.name === 'recording') {
      const [title, detail] = isElsewhere ? ELSEWHERE : RECORDING;
      status().setRecordingText(title, detail);
    }
    const wording = isOffered && phase.name !== 'idle' ? cardWording(phase, isBusy, isElsewhere) : null;
    const isAsk = isAvailable && directBrowseMode && place === 'ask' && activeBrowserViewId;
    const mayStart = isAsk && !activeBrowserIncognito && mayStartAnew();
    window.OrvanRenderer.surfaceState('browserAssistantPanel').patch('browser-assistant-start-recording', {
      hidden: !mayStart,
    });

    const shown = wording ? JSON.stringify([wording, place, isBusy]) : '';
    if (shown === drawn) return;
    drawn = shown;
    const [state = 'ready', title = '', detail = '', primaryLabel = ''] = wording ?? [];
    const card = {
      state,
      title,
      detail,
      primaryLabel,
      isBusy,
      onPrimary: toggleWorkflowRecording,
      onDiscard: discard,
    };
    feature('workflowRecordingFeature').showCard(wording && card, place);
  }

  const reveal = () => page.assistant.setBrowserComposerOpen(true, { focus: false });

  function teach({ ready }: { readonly ready: boolean }): void {
    if (ready)
      enter({ name: 'teaching' }, 'Ready to record', 'Use Start recording above when you are ready.');
    else enter({ name: 'teaching' }, 'Open the website and sign in', SIGN_IN_FIRST);
  }

  async function toggleWorkflowRecording(): Promise<void> {
    if (!isAvailable || underWay || browser.snapshot().activeBrowserIncognito) return;
    if (!isOnOwnPage()) {
      feature('toast').show('A recording still waits in its own tab. Save or discard it there first.');
      return;
    }
    if (needsReview(phase)) return reveal();
    if (phase.name === 'idle') return teach({ ready: false });
    if (phase.name === 'pending' && phase.failure?.retryable === false) return teach({ ready: true });

    const own = new AbortController();
    underWay = own;
    renderCard();
    if (phase.name === 'teaching') await handPageToTask();
    if (phase.name === 'recording') await returnToRecorded(page, phase);
    const taskId = taskTabs.ownerOfNative(shownPageId(page));
    const operation = {
      signal: own.signal,
      output: taskId ? page.taskLifecycle.captureTaskOutput(taskId) : null,
    };
    try {
      own.signal.throwIfAborted();
      if (phase.name === 'teaching') await start(operation);
      else if (phase.name === 'recording') await stop(operation);
      else await saveAndTest(phase, shownPageId(page), operation);
    } catch (error) {
      if (!own.signal.aborted) report(error, operation);
    } finally {
      if (underWay === own) underWay = null;
      renderCard();
    }
  }

  /** Gives the page to a task, in whose conversation the recording's result is told. */
  async function handPageToTask(): Promise<void> {
    const pageId = shownPageId(page);
    if (taskTabs.ownerOfNative(pageId)) return;
    isHandingOver = true;
    // What was written beside the page waits in its own conversation, as after "New chat".
    if (page.askSession.thread().task?.status !== 'working')
      page.askSession.restoreBrowserAssistantThread(pageId, { fresh: true });
    await page.pageChat.startWebsiteThread().catch(reportError);
    isHandingOver = false;
  }

  async function start({ signal }: Operation): Promise<void> {
    const started = await window.orvanBrowser?.startWorkflowRecording?.();
    if (!started)
      throw new Error(brandText('Automation recording is available in the {{BRAND_NAME}} desktop app.'));
    signal.throwIfAborted();
    const { startUrl, isFilledIn } = started;
    const pageId = shownPageId(page);
    const recording = { name: 'recording', pageId, startUrl, isFilledIn } as const;
    enter(recording, ...RECORDING);
    page.browser.setBrowserPanelTitle('Recording automation — demonstrate the steps');
  }

  async function stop(operation: Operation): Promise<void> {
    const { signal } = operation;
    const pageId = shownPageId(page);
    const recording = (await window.orvanBrowser?.stopWorkflowRecording?.())?.recording;
    signal.throwIfAborted();
    const actionCount = recording ? countActions(recording) : 0;
    if (!recording || actionCount === 0) {
      const advice = 'Try again and perform at least one action before stopping.';
      return enter({ name: 'teaching', wasEmpty: true }, 'No actions captured', advice);
    }
    const place = placeOf(pageId);
    const pending: PendingRecording = { name: 'pending', recording, actionCount, place };
    enter(pending);
    tellStanding(pending, true);
    await validateRecording({ recording }, signal, 'This recording could not be saved.');
    await saveAndTest(pending, pageId, operation);
  }

  /** Says the same above the page as on the card, as far as there is room. */
  function tellStanding(pending: PendingRecording, isBusy: boolean): void {
    const [, title, detail] = cardWording(pending, isBusy, false);
    status().setRecordingText(title, isBusy ? '' : detail);
  }

  async function saveAndTest(pending: PendingRecording, pageId: string, operation: Operation): Promise<void> {
    tellStanding(pending, true);
    reveal();
    feature('workflowRecordingFeature').takeKeyboard();
    const owner = { browserViewId: pageId };
    const replay = await saveAndTestPendingRecording(page, pending, owner, operation.signal, renderCard);
    operation.signal.throwIfAborted();
    if (!replay) return tellStanding(pending, false);
    // Nothing was verified: the test can be made again once the user has signed in.
    if (replay.needsLogin) throw new Error(`Sign in to ${replay.loginService} in the open browser first.`);
    enter(IDLE, replay.completed ? 'Automation saved and verified' : 'Automation saved', replay.answer);
    announceOutcome(page, pending, replay, operation.output);
    await page.history.refreshPromotedWorkflows();
  }

  function report(error: unknown, operation: Operation): void {
    if (phase.name !== 'pending') {
      // A host that fails to stop has no recording any more, as when another window has made one of its own.
      if (phase.name === 'recording') enter(IDLE);
      tell(operation.output, errorMessage(error) || 'Could not record this automation.');
      return;
    }
    const message = errorMessage(error) || 'The recorded steps could not be replayed.';
    const retryable = failureFacts(error).retryable !== false;
    phase.failure = { message, retryable, code: errorCode(error) };
    const failed = phase.savedWorkflowId ? 'Replay failed' : 'Automation test failed';
    status().setRecordingText(needsReview(phase) ? 'Review required' : failed, message);
    if (isOnOwnPage()) reveal();
    const advice = retryable
      ? 'You can retry the test or discard it.'
      : 'Record it again from the current page or discard it.';
    if (needsReview(phase)) {
      tell(operation.output, message);
      // Only the test has stopped, which reads as if the recording were lost.
      tellOfSaved(operation.output, phase);
    } else tell(operation.output, `The recording was not verified: ${message} ${advice}`);
  }

  /** Ends teaching when its page goes out of sight before anything was shown. A recording waits for the user. */
  function leave(): void {
    if (phase.name === 'teaching' && !isHandingOver) cancelWorkflowRecording();
  }

  function endWithItsTab(pages: readonly PageListEntry[]): void {
    if (phase.name !== 'pending') return;
    const { place } = phase;
    if (!taskTabs.get(place) && !pages.some(({ id }) => id === place)) cancelWorkflowRecording();
  }

  function cancelWorkflowRecording(): void {
    if (phase.name === 'idle') return;
    underWay?.abort();
    underWay = null;
    window.orvanBrowser?.cancelWorkflowRecording?.().catch(() => {});
    enter(IDLE);
  }

  function discard(): void {
    const { savedWorkflowId, mayBeSaved, workflowName } =
      phase.name === 'pending' ? phase : ({} as Partial<PendingRecording>);
    const kept = `“${workflowName}” ${savedWorkflowId ? 'stays' : 'may already be'} in Automations, without a verified test.`;
    const detail = mayBeSaved ? kept : 'Nothing was saved. Start again whenever you’re ready.';
    cancelWorkflowRecording();
    status().setRecordingText('Recording discarded', detail);
    feature('toast').show(`Recording discarded. ${detail}`);
  }

  async function tellOfLost(): Promise<void> {
    const left = await window.orvanBrowser?.readUnsentFields?.(UNSAVED).catch(() => null);
    if (!left?.fields.name || phase.name !== 'idle') return;
    void window.orvanBrowser?.keepUnsentFields?.(UNSAVED, {});
    await window.OrvanShellPresentation.ready;
    feature('toast').showLater(LOST);
  }

  async function loadAvailability(): Promise<void> {
    const info = await window.orvanBrowser?.getAppInfo?.().catch(() => null);
    if (info?.workflowRecordingEnabled !== true) return;
    isAvailable = true;
    if (page.document.isInternal) return;
    void tellOfLost();
    status().onDiscard(discard);
    page.lifetime.add(page.browserEvents.on('toolbarUpdated', renderCard));
    page.lifetime.add(page.browserEvents.on('compactModeChanged', renderCard));
    page.lifetime.add(page.browserEvents.on('browserClosing', leave));
    page.lifetime.add(
      page.browserEvents.on('pagesListed', (pages) => {
        endWithItsTab(pages);
        // Only now it may be known that the recorded page has opened the one on screen.
        renderCard();
      }),
    );
    if (browser.snapshot().activeBrowserViewId) updateToolbar();
  }
  void loadAvailability();

  return {
    toggleWorkflowRecording,
    prepareAuthenticatedWorkflowRecording(options) {
      if (!underWay && phase.name !== 'recording') teach(options);
    },
    getRecordingState: () => ({
      workflowRecordingAvailable: isAvailable,
      workflowRecordingActive: phase.name === 'recording',
      workflowRecordingAwaitingLogin: phase.name === 'teaching',
      pendingBrowserRecording: phase.name === 'pending' && !mayStartAnew(),
    }),
    async startBrowserWorkflowRecording() {
      if (!isAvailable) return;
      await page.turns.startNewTask(TEACHING_TASK.taskTitle, '', TEACHING_TASK);
      // The first thing to do is to type the website's address.
      if (browser.snapshot().currentBrowserUrl !== BLANK_URL) return;
      await page.keyboard.toThisPage();
      requestAnimationFrame(() => page.stores.view.browserAddress?.focus());
    },
  };
}

const shownPageId = ({ stores }: PageParts) => stores.browser.snapshot().activeBrowserViewId ?? '';

/** Whether the page on screen is the recorded one, or one that it has opened. */
function isRecorded(page: PageParts, pageId: string): boolean {
  const seen = new Set<string>();
  let id = shownPageId(page);
  while (id && id !== pageId && !seen.has(id)) {
    seen.add(id);
    id = page.stores.browser.listedPage(id)?.openerId ?? '';
  }
  return id === pageId;
}

/**
 * Goes back to the recorded page for the test, which works in the one on screen. In another than the recorded one it
 * would take away what stands there.
 */
async function returnToRecorded(page: PageParts, { pageId, startUrl }: RecordingUnderWay): Promise<void> {
  if (isRecorded(page, pageId)) return;
  if (page.stores.browser.listedPage(pageId)) await page.browser.openExistingBrowserPage(pageId);
  // It was closed meanwhile.
  else await page.browser.openNewBrowserTab({ url: startUrl });
}

/** Opening the page on which the recording began is no action. */
function countActions({ steps, startUrl }: WorkflowRecording): number {
  return steps.filter(({ url }, place) => place > 0 || url !== startUrl).length;
}

/** A task that begins by asking to be shown. Its result opens a blank page, and waits there for the recording. */
const TEACHING_TASK = {
  taskTitle: 'New browser automation',
  suppressInitialUserMessage: true,
  execute: () => ({
    ok: true,
    status: 'needs_input',
    assistantMessage:
      'Open the website, then record the missing steps. Stop before any final send, payment or publish action.',
    pendingTask: { action: 'user_steps' } as const,
    execution: {
      ok: false,
      reason: 'workflow_recording_required' as const,
      needsUserInput: true,
      preserveCurrentPage: false,
    },
  }),
} as const;
