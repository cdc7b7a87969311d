// Joins the set-up of Codex and of other apps to the task that waits for it.
import { membersOf, textOf } from '#shared/checks.ts';
import type { ConnectedAppRecord } from '#shared/providers/connected-apps.ts';
import type { TaskResume } from '../../contracts/providers/calendar.ts';
import type { InlineJiraSetup, SetupRequest } from '../../contracts/providers/setup.ts';
import { onPageEvent } from '../../page/utilities/page-events.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';
import { captureResume, commandAfterSignIn } from './task-resume.ts';

/** How often to look whether the person is back at the request. */
const RETURN_CHECK_MS = 500;

export function configureCodexCards(page: PageParts): void {
  const { task, taskTabs } = page.stores;

  function isCurrent({ owner: { taskId, turnId }, surface }: SetupRequest): boolean {
    const shown =
      surface === 'browser_ask'
        ? page.pageChat.askTask()
        : taskTabs.get(task.snapshot().currentTaskId)?.snapshot;
    return Boolean(taskId && turnId) && shown?.id === taskId && shown?.lastTurnId === turnId;
  }

  feature('codexSetup').configure({
    request: window.OrvanApi.request,
    isCurrent,
    chooseRepository: async () => window.orvanBrowser?.chooseCodexRepository?.(),
    openAuthorization: (url) => page.browser.openNewBrowserTab({ url, title: 'Sign in', taskContext: true }),
    async resume({ owner, command, surface }, nativeWorkspace) {
      const next = {
        continuation: 'native_setup_complete',
        nativeWorkspace,
        displayMessage: 'Continue with Codex',
      } as const;
      return surface === 'browser_ask'
        ? page.pageChat.runAssistantTask(command, { ...next, assistantPane: true })
        : page.turns.runAgentTurn(command, {
            ...next,
            continueTaskId: owner.taskId,
            preserveBrowser: true,
            activePageContext: true,
          });
    },
  });
  // These two are drawn as cards, which answer their own buttons.
  page.answerActions.offer<'codex'>({ connect_codex() {}, continue_codex_in_vscode() {} });
}

export function createInlineJira(page: PageParts): InlineJiraSetup {
  const { task, view } = page.stores;
  const host = window.orvanBrowser;
  const setup = feature('taskInlineJiraController').init({
    apiRequest: window.OrvanApi.request,
    interactions: page.taskLifecycle,
    outputs: page.outputs,
    workflows: {
      handleWorkflowRun: (run, options) => page.workflows.handleWorkflowRun(run, options),
      workflowRunTaskResult: (run) => page.workflows.workflowRunTaskResult(run),
    },
    currentTask: task.snapshot,
    resumeRun: async (runId) =>
      (await window.OrvanApi.json('/api/workflows/resume', { method: 'POST', body: { runId } })).run,
    showWaiting() {
      page.taskView.setTaskState('Jira setup needed', 'is-needs-input');
      view.statusEl.textContent = 'Jira setup needed to continue';
    },
    // The answer itself scrolls into view with the next frame.
    showEnd: () =>
      void requestAnimationFrame(() => page.conversation.settleCompletedConversationViewport(true)),
    taskEnded: (taskId, result) => page.todos.taskEnded(taskId, result).catch(() => null),
    withdrawInteraction: (taskId) => void host?.publishTaskInteraction?.(taskId, null).catch(() => null),
    sendToOwner: async (taskId, values) =>
      (await host?.submitTaskInteraction?.(taskId, values).catch(() => null))?.ok === true,
  });
  page.lifetime.add(task.subscribe(setup.followCurrentTask));
  page.chromeSources.provide({
    getCurrentTaskSetup: () =>
      setup.pendingInlineJiraWorkflow ? { type: 'jira', ...setup.pendingInlineJiraWorkflow } : undefined,
  });
  return setup;
}

export function offerAppConnections(page: PageParts): void {
  let stopWaiting = () => {};
  page.lifetime.add(() => stopWaiting());

  function goOnOnce(isIt: IsIt, request: TaskResume | null): void {
    stopWaiting();
    if (request) stopWaiting = resumeOnceConnected(isIt, request);
  }

  page.answerActions.offer<'apps'>({
    open_jira_connection(button) {
      const { id, workflowName } = membersOf(page.stores.task.snapshot().currentExecution?.run);
      if (!id) {
        const request = captureResume(page, button, (_waiting, command) => command);
        goOnOnce(({ appId }) => appId === 'jira', request);
        return page.connections.openIntegrations({ integration: 'jira' });
      }
      return page.inlineJira.openInlineJiraSetup({ id: textOf(id), workflowName: textOf(workflowName) });
    },
    reconnect_app(button) {
      const { provider } = button.dataset;
      goOnOnce(({ name }) => name === provider, captureResume(page, button, commandAfterSignIn));
      return page.connections.openIntegrations();
    },
  });
}

type IsIt = (app: ConnectedAppRecord) => boolean;

/**
 * Goes on with the request once the app is connected. The Connections page takes its place on screen
 * meanwhile. Gives what ends the waiting.
 */
function resumeOnceConnected(isIt: IsIt, request: TaskResume): () => void {
  const waiting = new AbortController();
  let timer: ReturnType<typeof setInterval> | undefined;
  waiting.signal.addEventListener('abort', () => clearInterval(timer));

  function goOn(): void {
    const state = request.state();
    if (state === 'elsewhere') return;
    waiting.abort();
    if (state === 'waiting') request.resume();
  }

  async function check(): Promise<void> {
    const reply = await window.OrvanApi.json('/api/connected-apps').catch(() => null);
    const isConnected = reply?.connections.some((app) => app.status === 'connected' && isIt(app));
    if (isConnected && !waiting.signal.aborted) timer ??= setInterval(goOn, RETURN_CHECK_MS);
  }
  onPageEvent('connections-changed', check, { signal: waiting.signal });
  return () => waiting.abort();
}
