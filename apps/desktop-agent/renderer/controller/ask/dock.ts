// The dock, the card that reports a turn which the panel doesn't show, and the way from either to the task's screen.
import { isWebUrl } from '#shared/tabs/addresses.ts';
import type { AskTask } from '../../contracts/ask/session.ts';
import { chartmogulCompactViewModel } from '../../page/results/revenue-models.ts';
import { brandText } from '../../page/utilities/brand-text.ts';
import { prefersReducedMotion } from '../../page/utilities/reduced-motion.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';
import { followUp } from './answers.ts';

const PROMOTION_MS = { before: 120, after: 260 };
const NOTHING_SAID = 'Open the conversation to review this task.';
const NO_PRIVATE_RESULT = {
  ok: false,
  status: 'blocked',
  assistantMessage: 'The private task couldn’t complete.',
};

/** For each status: the card's state and title, and the dock's status and name. */
const WORDING = {
  working: ['working', '{{BRAND_NAME}}', '', 'Open current task'],
  needs_input: ['needs-input', 'Your input is needed', 'Needs input', 'Open task requiring input'],
  completed: ['complete', 'Result ready', 'Result ready', 'Open result: '],
  blocked: ['blocked', 'Review required', 'Review task', 'Open task for review'],
} as const;

export type AskDock = ReturnType<typeof createAskDock>;

export function createAskDock(page: PageParts) {
  const { askSession: session, lifetime } = page;
  const { taskTabs, browser, view } = page.stores;
  const { surfaceState } = window.OrvanRenderer;
  const shell = surfaceState('assistantShell');
  const currentTask = () => session.thread().task;
  /** The task as it was shown last. */
  let shown: AskTask | null = null;

  function follow(): void {
    const [before, task] = [shown, currentTask()];
    if (task === before) return;
    shown = task;
    showSummary(task);
    const isSameTurn = task !== null && task.lastTurnId === before?.lastTurnId;
    if (!isSameTurn) setPreviewOpen(task?.isOfDock === true && task.status === 'working');
    if (task && shell.get('assistant-preview').hidden === false) showPreview(task);
    const hasJustAsked = isSameTurn && before?.status === 'working' && task.status === 'needs_input';
    if (hasJustAsked && needsPage(task)) void promote(task);
    if (isSameTurn && before?.status === 'working') openWhatWasAskedFor(task);
  }

  /** "Open shop.example" is done only when its page is there, beside the one that Ask stands at. */
  function openWhatWasAskedFor({ status, result, browserState }: AskTask): void {
    const { url, browserHandoff } = result?.execution ?? {};
    if (status !== 'completed' || browserHandoff?.autoOpen !== true || !url || !isWebUrl(url)) return;
    if (browserState) return void showWorkedOn(browserState.id, url).catch(reportError);
    const originatingViewId = session.viewId();
    page.browser.openNewBrowserTab({ url, taskContext: false, originatingViewId }).catch(reportError);
  }

  /** A draft stands only in the page in which it was written, and not in one that opens the same address. */
  async function showWorkedOn(id: string, url: string): Promise<void> {
    if (id === session.viewId()) return;
    const bounds = page.browser.browserContentBounds();
    await window.orvanBrowser?.open?.({ id, url, preserveExistingPage: true, activate: false, bounds });
    await page.browser.refreshOpenBrowserPages();
    await page.browser.openExistingBrowserPage(id);
  }

  /**
   * Whether a chat has a question, and stands beside no tab in which the user could open a page for it. An approval
   * needs none.
   */
  const needsPage = ({ status, activePageContext, result }: AskTask) =>
    status === 'needs_input' &&
    result?.execution?.reason !== 'permission_required' &&
    !activePageContext &&
    session.viewId() === feature('browserAssistantSession').homeViewId;

  function setPreviewOpen(isOpen: boolean): void {
    shell.patch('assistant-preview', { hidden: !isOpen });
    view.app?.classList.toggle('has-assistant-preview', isOpen);
    const card = document.getElementById('assistant-preview');
    // It comes and goes with the task, and the person may be writing in the page.
    if (card && isOpen && session.readablePageUrl()) feature('pageCover').openAt(card);
    else if (card) feature('pageCover').closeAt(card);
  }

  function showSummary(task: AskTask | null): void {
    // The dock is the voice conversation's own while there is one.
    if (page.voiceMode.getVoiceModeState() !== 'idle') return;
    const [, , status = 'Ready', name = brandText('Open {{BRAND_NAME}} chat')] = task
      ? WORDING[task.status]
      : [];
    const title = task?.displayMessage?.trim() || brandText(task ? '{{BRAND_NAME}}' : 'Ask {{BRAND_NAME}}');
    shell.patch('assistant-dock-title', { children: title, title });
    shell.patch('assistant-dock-chat', { 'aria-label': task?.status === 'completed' ? name + title : name });
    shell.classNames('assistant-dock', {
      'is-working': task?.status === 'working',
      'is-complete': task?.status === 'completed',
      'needs-input': task?.status === 'needs_input' || task?.status === 'blocked',
    });
    surfaceState('voiceMode').patch('voice-mode-dock-status', { children: status || task?.command });
  }

  function showPreview(task: AskTask): void {
    const [state, title] = WORDING[task.status];
    const isWorking = task.status === 'working';
    const hasAction = !isWorking && (task.status !== 'completed' || !task.isOfDock);
    const text = isWorking ? task.streamingText : outcomeText(task);
    shell.patch('assistant-preview', { 'data-state': state, 'aria-busy': String(isWorking) });
    shell.className('assistant-preview', 'has-action', hasAction);
    shell.patch('assistant-preview-title', { children: brandText(title) });
    shell.patch('assistant-preview-close', { 'aria-label': isWorking ? 'Hide task status' : 'Hide result' });
    shell.patch('assistant-preview-request', { children: task.command, hidden: !task.command });
    shell.patch('assistant-preview-result', {
      children: page.conversation.redactSensitiveMessage(text),
      hidden: !text,
      classes: { 'is-structured': false },
    });
    if (task.result) {
      const compactMetrics = chartmogulCompactViewModel;
      feature('structuredPreview').renderAssistantResult(task.result, { compactMetrics });
    }
    shell.patch('assistant-preview-open-task', {
      hidden: !hasAction,
      classes: { primary: task.status !== 'completed' },
    });
    shell.patch('assistant-preview-open-task-label', { children: actionLabel(task) });
  }

  function outcomeText({ displayMessage, result }: AskTask): string {
    const lastAnswer = session.thread().messages.findLast(({ role }) => role === 'assistant');
    return displayMessage || result?.assistantMessage || lastAnswer?.text || NOTHING_SAID;
  }

  function actionLabel(task: AskTask): string {
    const reason = task.result?.execution?.reason;
    if (reason === 'approval_expired') return 'Retry request';
    if (reason === 'permission_required') return 'Open review';
    if (needsPage(task)) return 'Open right-side tab';
    return task.isOfDock ? 'Review task' : 'Expand';
  }

  /** A finished conversation of the dock ends with its card. */
  function closeAssistantPreview(): void {
    const task = currentTask();
    setPreviewOpen(false);
    if (task?.isOfDock && task.status !== 'working')
      session.threads.patch(session.viewId(), { threadId: '', startedAt: '', messages: [], task: null });
  }

  /** Opens the task. Opening a review grants nothing: only its own button does. */
  async function openTask(): Promise<unknown> {
    const task = currentTask();
    if (task?.result?.execution?.reason !== 'approval_expired') return task && promote(task);
    return task.command.trim() && followUp(page, task.command, { suppressUserMessageCount: true });
  }

  async function promote(task: AskTask): Promise<void> {
    shell.className('assistant-preview', 'is-promoting', true);
    view.app?.classList.add('is-task-transitioning');
    if (!prefersReducedMotion()) await new Promise((resolve) => setTimeout(resolve, PROMOTION_MS.before));
    if (currentTask()?.lastTurnId === task.lastTurnId) {
      setPreviewOpen(false);
      await (needsPage(task) ? openBesideNewTab() : openAssistantTask(task)).catch(reportError);
    }
    shell.className('assistant-preview', 'is-promoting', false);
    page.schedulePageTimeout(() => view.app?.classList.remove('is-task-transitioning'), PROMOTION_MS.after);
  }

  function openBesideNewTab(): Promise<boolean> {
    const from = session.viewId();
    const onCreated = (pageId: string) => session.shareConversation(from, pageId);
    return page.browser.openNewBrowserTab({ taskContext: false, openAssistant: true, onCreated });
  }

  async function openAssistantTask(task: AskTask): Promise<void> {
    const { id, revision, lastTurnId, privateSession } = task;
    const browserContext = task.browserContext && ({ ...task.browserContext, kind: 'task' } as const);
    const result = task.result ?? (privateSession ? NO_PRIVATE_RESULT : null);
    const { messages, startedAt } = session.thread();
    const command = messages.find(({ role }) => role === 'user')?.text ?? task.command;
    const title = page.history.titleFromCommand(command);
    const pageId = task.activePageContext ? browser.snapshot().activeBrowserViewId : null;
    // A private task is in no history, and a saved one has lost what its review needs: its tab holds it as it is.
    const entry = { id, revision, lastTurnId, browserContext, command, title, startedAt, privateSession };
    taskTabs.open(id, title, { privateSession, spaceId: page.stores.workspace.snapshot().activeSpaceId });
    taskTabs.setSnapshot(id, { ...entry, messages: [...messages], result: result as never });
    if (pageId) taskTabs.bindBrowserContext(id, pageId, session.readablePageUrl());
    const beside = { preserveBrowser: pageId !== null, compactBrowser: pageId !== null };
    const isShown = await page.history.restoreTaskHistory(id, {
      ...beside,
      taskTab: true,
      forceTaskWorkspace: true,
    });
    if (!isShown || !pageId) return;
    page.assistant.setBrowserComposerOpen(true);
    // Saved as a chat, it would not be let back into its tab after a restart.
    if (result && page.stores.task.snapshot().currentTaskId === id)
      await page.history.saveCurrentTaskHistory(result);
  }

  function submitAssistantDockTask(event: SubmitEvent): void {
    event.preventDefault();
    const field = document.getElementById('assistant-dock-command');
    const text = shell.get('assistant-dock-command').value?.trim();
    if (!text || page.voiceInput.isBusyFor(field)) return;
    const speakResult = page.voiceInput.consumeResponse(field) === true;
    page.voiceInput.stop({ discard: true });
    shell.patch('assistant-dock-command', { value: '' });
    update();
    void session.runAssistantTask(text, { speakResult, activePageContext: true });
  }

  function reopenPreview(): void {
    if (page.voiceMode.getVoiceModeState() !== 'idle') {
      page.voiceMode.openVoiceMode();
      return;
    }
    const task = currentTask();
    setPreviewOpen(task !== null);
    if (task) showPreview(task);
    else document.getElementById('assistant-dock-command')?.focus();
  }

  function update(): void {
    const isBrowsing = session.readablePageUrl() !== '';
    const name = isBrowsing ? 'Ask about this page' : 'Ask anything';
    const hasCommand = Boolean(shell.get('assistant-dock-command').value?.trim());
    shell.patch('assistant-dock-command', { placeholder: `${name}…`, 'aria-label': name });
    shell.className('assistant-dock-form', 'has-command', hasCommand);
    shell.patch('assistant-dock-send', { hidden: isBrowsing && !hasCommand });
    requestAnimationFrame(() => page.assistant.syncBrowserComposerOverlay());
  }

  for (const end of [
    session.threads.subscribe(follow),
    browser.subscribe(follow),
    shell.on('assistant-preview-close', 'click', closeAssistantPreview),
    shell.on('assistant-preview-open-task', 'click', openTask),
    shell.on('assistant-dock-chat', 'click', reopenPreview),
    shell.on('assistant-dock-form', 'submit', submitAssistantDockTask),
    shell.on('assistant-dock-command', 'input', update),
  ])
    lifetime.add(end);
  return Object.freeze({ update, openTask });
}
