// What the buttons, choices and reviews under Ask's answers do. All of them go on in Ask's conversation.
import { isWebUrl } from '#shared/tabs/addresses.ts';
import { isAskedAs } from '#shared/tasks/asked-text.ts';
import type { ProviderChoice } from '../../contracts/ask/panel.ts';
import type { AskTask, AskTurnId, AskTurnOptions } from '../../contracts/ask/session.ts';
import type { AnswerButtons } from '../../contracts/tasks/conversation/answer-buttons.ts';
import type { ButtonActions, MessageAction } from '../../contracts/tasks/conversation/conversation.ts';
import { currentSignIn } from '../../page/utilities/known-server.ts';
import { sendPageEvent } from '../../page/utilities/page-events.ts';
import { urlFromOpenCommand } from '../../page/workspace/page-addresses.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';
import { pressOnce } from '../press-once.ts';
import { leaveUsedButton, sharedAnswerHandlers } from '../tasks/contract.ts';
import { createPageAuthorization } from './page-authorization.ts';

/** Runs a command as the next turn of the conversation on screen, about its page. */
export function followUp({ askSession, askPanel }: PageParts, command: string, options?: AskTurnOptions) {
  leaveUsedButton(askPanel.field);
  return askSession.runAssistantTask(command, { assistantPane: true, activePageContext: true, ...options });
}

export function wireAskAnswers(page: PageParts): void {
  const session = page.askSession;
  const panel = feature('browserAssistantPanel');
  const task = () => session.thread().task;
  const authorization = createPageAuthorization(page, (command, options) => followUp(page, command, options));

  const report = feature('researchReportDownloadController').init({
    apiRequest: window.OrvanApi.request,
    getExecution: () => task()?.result?.execution,
    getTitle: () => task()?.command ?? '',
    saveReport: async (payload) =>
      (await window.orvanBrowser?.saveResearchReport?.(payload)) ?? { ok: false },
  });
  /** Those that are Ask's alone, or would otherwise mean the task on screen. */
  const own: ButtonActions<AnswerButtons['pageAuthorization'] | 'download_research_report'> = {
    download_research_report: report.download,
    open_page_authorization: authorization.openPageAuthorization,
    continue_page_authorization: authorization.continuePageAuthorization,
  };
  const ownActions = new Map(Object.entries(own));

  function launchCommand(button: HTMLElement, { command = '' }: MessageAction): void {
    const url = urlFromOpenCommand(command);
    pressOnce(button, () => {
      if (url)
        return page.browser.openNewBrowserTab({
          url,
          taskContext: false,
          originatingViewId: session.viewId(),
        });
      // A question that is tried again goes on naming its files, which the runtime still has.
      const asked = session.thread().messages.findLast(({ role }) => role === 'user')?.text ?? '';
      const isWithFiles = asked !== command && isAskedAs(asked, command);
      return followUp(page, command, isWithFiles ? { displayMessage: asked } : {});
    });
  }

  function followSignIn(button: HTMLElement): void {
    const { authorizationUrl = '', authorizationMode: mode, command, provider } = button.dataset;
    if (isWebUrl(authorizationUrl))
      pressOnce(button, async () => {
        const url = await currentSignIn(provider, authorizationUrl);
        if (url === null) return authorization.continuePageAuthorization();
        return authorization.openAuthorization(url, mode, button.textContent ?? '');
      });
    else if (command) pressOnce(button, () => authorization.goOnAfterSignIn(command));
  }

  function chooseProviderInput({ taskId, turnId, field, value }: ProviderChoice) {
    const asking = task();
    const input = panel.providerInputChoices(asking);
    const choice = input?.field === field && input.choices.find((each) => each.value === value);
    if (!choice || asking?.id !== taskId || asking.lastTurnId !== turnId) return false;
    return followUp(page, value, {
      displayMessage: [choice.label, choice.description].filter(Boolean).join(' · '),
    });
  }

  panel.configureActions({
    ...sharedAnswerHandlers(() => session.isPrivate()),
    launchCommand,
    followSignIn,
    chooseProviderInput,
    takeBackFollowUp(message) {
      session.takeBackFollowUp(message);
      page.askPanel.field?.focus();
    },
    canRunAction: (name) => ownActions.has(name) || page.answerActions.has(name),
    runAction: (name, button) =>
      (ownActions.get(name) ?? ((own) => page.answerActions.run(name, own)))(button),
  });
  page.lifetime.add(panel.dispose);
  page.lifetime.add(
    window.OrvanRenderer.surfaceState('browserAssistantPanel').on(
      'browser-assistant-open-task',
      'click',
      () => page.askDock.openTask(),
    ),
  );
  configureApproval(page);
}

function configureApproval(page: PageParts): void {
  const { askSession: session, history, stores } = page;
  const { threads } = session;
  const latest = (turn: AskTurnId) => threads.get(threads.viewOf(turn) ?? '').task;
  feature('pageChatApproval').configureApproval({
    apiRequest: window.OrvanApi.request,
    saveTaskHistory(entry) {
      // The approved step may have led the page to another site: that is where the conversation is found again.
      const live = latest(entry as AskTask);
      return history.saveTaskHistory({ ...entry, ...(live && { browserContext: live.browserContext }) });
    },
    titleFromCommand: history.titleFromCommand,
    historySafeResult: history.historySafeResult,
    isCurrent: ({ task }) => threads.viewOf(task) !== undefined,
    resume({ task, viewId }, command) {
      if (session.viewId() !== viewId || session.thread().task?.lastTurnId !== task.lastTurnId) return false;
      void followUp(page, command, { suppressInitialUserMessage: true });
      return true;
    },
    publish(entry, { status, result, displayMessage, revision: seen = 0 }, messages) {
      // Something else may have been asked since: the outcome, and its Retry, belong to the request that was approved.
      const { command } = entry.task;
      const revision = Math.max(seen, latest(entry.task)?.revision ?? 0);
      const outcome = { status: status as AskTask['status'], result, displayMessage, command, revision };
      threads.updateTurn(entry.task, { ...outcome, browserState: undefined }, messages);
      sendPageEvent('domain-thread-history-updated');
    },
    beginStep(entry) {
      const task = latest(entry.task);
      if (!task || task.status === 'working') return () => undefined;
      // The step runs under the name of the turn that asked for it.
      const scope = stores.scopes.start(task.id, 'assistant', { turnId: task.lastTurnId });
      threads.updateTurn(task, { status: 'working', turnStartedAt: Date.now() });
      return () => {
        stores.scopes.finish(scope);
        if (latest(entry.task)?.status === 'working') threads.updateTurn(task, { status: task.status });
      };
    },
  });
}
