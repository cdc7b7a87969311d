import type { SavedMessage } from '#shared/turns/history.ts';
import type { AskTask } from '../../contracts/ask/session.ts';
import { brandText } from '../../page/utilities/brand-text.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';
import { agentNameForExecution } from '../tasks/contract.ts';
import { wireAskAnswers } from './answers.ts';
import { isAgentBuilderDraftPage } from './composer.ts';

const ABOUT_PAGE = 'How can I help with this page?';
const WORDING = {
  general: ['Ask a question or describe a task…', 'Ask {{BRAND_NAME}}', 'How can I help?'],
  builder: ['Describe your agent…', 'Tell Ask {{BRAND_NAME}} how to update this agent', ABOUT_PAGE],
  page: ['Ask about this page…', 'Ask {{BRAND_NAME}} about this page', ABOUT_PAGE],
} as const;

interface ShownConversation {
  readonly taskId: string;
  readonly agentName: string;
  readonly streamingText?: string;
}

export type AskPanel = ReturnType<typeof createAskPanel>;

/** Shows the conversation of the view on screen. Nothing is wired, drawn or looked for until the panel is open. */
export function createAskPanel(page: PageParts) {
  const { browser, workspace, view } = page.stores;
  const session = page.askSession;
  const controls = window.OrvanRenderer.surfaceState('browserAssistantPanel');
  /** The panel's message field. Kept, because the document doesn't find it while the panel floats. */
  const field = document.querySelector<HTMLTextAreaElement>('#browser-assistant-command');
  const isShown = () => controls.get('browser-assistant-panel').hidden === false;
  let isWired = false;
  let isDue = false;
  /** The view, conversation, turn and queue drawn last: something new among them is scrolled to. */
  let drawn = '';
  let drawnQueue = 0;

  function draw(): void {
    if (!isShown()) {
      if (isWired) page.askSuggestions.forget();
      return;
    }
    if (!isWired) wireAskAnswers(page);
    isWired = true;
    const settingsAsk = feature('settingsAsk');
    if (settingsAsk.isActive()) {
      settingsAsk.refresh();
      return;
    }
    const [viewId, thread] = [session.viewId(), session.thread()];
    const { task } = thread;
    const result = task?.result;
    const [placeholder, label, heading] = WORDING[mode()];
    const isRecording = controls.get('browser-assistant-workflow').hidden === false;

    controls.patch('browser-assistant-command', { placeholder, 'aria-label': brandText(label) });
    controls.patch('browser-assistant-empty-heading', { children: heading });
    controls.patch('browser-assistant-empty', {
      hidden: thread.messages.length > 0 || task !== null || isRecording,
    });
    controls.patch('browser-assistant-messages', { 'aria-busy': String(task?.status === 'working') });
    showTaskAction();
    page.askComposer.update();

    const conversation = [viewId, thread.threadId].join('\0');
    const shown = [conversation, task?.lastTurnId, thread.queue.length].join('\0');
    // What waited begins by itself: whoever reads stays where they are.
    const hasWaited = drawn.startsWith(`${conversation}\0`) && thread.queue.length < drawnQueue;
    const needsCredits = result && page.billing.isAskBillingResult(result);
    feature('browserAssistantPanel').render(
      {
        thread,
        viewId,
        agentName: isAgentBuilderDraftPage(page) ? 'Agent Builder' : agentNameForExecution(result?.execution),
        pageTitle: view.browserPanelTitle?.textContent ?? '',
        creditActions: needsCredits
          ? page.billing
              .creditRecoveryActions(result)
              .map((action) => (action.action ? action : { ...action, command: task.command }))
          : [],
      },
      { revealLatest: shown !== drawn && !hasWaited },
    );
    drawn = shown;
    drawnQueue = thread.queue.length;
    page.chatMenu.render();
    void page.askSuggestions.render();
    void session.findConversation();
  }

  function mode(): keyof typeof WORDING {
    if (isAgentBuilderDraftPage(page)) return 'builder';
    const isHome = workspace.snapshot().selectedTabDocumentKind === 'home';
    return isHome || feature('browserPageSession').isAppearancePage(browser.snapshot()) ? 'general' : 'page';
  }

  /** Shows the task for what cannot be settled in the panel. */
  function showTaskAction(): void {
    const execution = session.thread().task?.result?.execution;
    const isExpired = execution?.reason === 'approval_expired';
    const needsReview =
      execution?.reason === 'permission_required' && !feature('pageChatApproval').canReviewAction(execution);
    controls.patch('browser-assistant-task-action', { hidden: !isExpired && !needsReview });
    controls.patch('browser-assistant-open-task', {
      children: isExpired ? 'Retry request →' : 'Open review →',
    });
  }

  /** Draws the panel anew, once for all that changes together, as when the user turns to another tab. */
  function render(): void {
    if (isDue) return;
    isDue = true;
    queueMicrotask(() => {
      isDue = false;
      page.conversationChanges.turnEnded();
      session.drainBrowserAssistantFollowUps();
      draw();
    });
  }

  page.lifetime.add(session.threads.subscribe(render));
  page.lifetime.add(browser.subscribe(render));
  // What has waited for a decision goes on.
  page.lifetime.add(feature('proposals').subscribe(render));
  page.lifetime.add(controls.subscribe('browser-assistant-panel', render));
  page.lifetime.add(controls.subscribe('browser-assistant-workflow', render));
  return Object.freeze({
    render,
    /** Draws a conversation that is no view's own. `streamingText` is there while its answer is written. */
    show(messages: readonly SavedMessage[], { taskId, agentName, streamingText }: ShownConversation): void {
      const task =
        streamingText === undefined ? null : ({ id: taskId, status: 'working', streamingText } as AskTask);
      const thread = { ...session.threads.get(''), threadId: taskId, messages, task, queue: [] };
      const shown = [taskId, messages.length].join('\0');
      feature('browserAssistantPanel').render(
        { thread, viewId: '', agentName, pageTitle: '', creditActions: [] },
        { revealLatest: shown !== drawn },
      );
      drawn = shown;
    },
    isShown,
    field,
  });
}
