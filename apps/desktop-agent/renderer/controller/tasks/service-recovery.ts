import { membersOf } from '#shared/checks.ts';
import type {
  FinishedRecovery,
  ServiceRecovery,
} from '../../contracts/globals/service-execution-recovery.ts';
import type { AgentResponseStream } from '../../contracts/tasks/conversation/agent-response-stream.ts';
import type { WorkspaceTurn } from '../../contracts/tasks/task-session.ts';
import type { TaskResult } from '../../contracts/tasks/task-turn.ts';
import {
  type InterruptedTaskView,
  showInterruptedTaskStatus,
} from '../../page/turns/interrupted-task-status.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';

interface Projection {
  readonly itemId: string;
  /** Null for a conversation beside a website, which has its own stop button. */
  readonly recoveredTurn: WorkspaceTurn | null;
}

/** Lets turns that the page only watches count as running, and shows how they ended. */
export function createServiceRecovery(page: PageParts, stream: AgentResponseStream): ServiceRecovery {
  const { task, taskTabs, scopes, browser, workspace, view } = page.stores;
  const { workspaceTurns } = task.resources;

  const browserPanel: InterruptedTaskView = {
    getActiveBrowserViewId: () => browser.snapshot().activeBrowserViewId,
    getBrowserPanelHidden: () => !browser.isBrowserPanelVisible(),
    hasHistoryTaskChrome: () => workspace.snapshot().historyTaskChromeOpen,
    setBrowserPanelTitle: (title) => page.browser.setBrowserPanelTitle(title),
    setBrowserPanelUrl(_url, shownText) {
      if (view.browserAddress) view.browserAddress.value = shownText;
    },
    getBrowserFallbackFeature: () => feature('browserFallback'),
  };

  return new window.OrvanServiceExecutionRecovery.ServiceExecutionRecovery<Projection>({
    request: window.OrvanApi.request,
    scopes,
    startStream: (taskId, streamTurnId, surface) =>
      stream.startAgentResponseStream(taskId, {
        streamTurnId,
        ...(surface === 'page_chat' ? { browserAssistant: true } : { workspace: true }),
      }),
    onProjectionStarted({ item, execution, stopStream, surface }) {
      if (surface !== 'workspace') return { itemId: item.id, recoveredTurn: null };
      const recoveredTurn = { execution, cancelled: false, stopResponse: stopStream };
      workspaceTurns.set(item.id, recoveredTurn);
      return { itemId: item.id, recoveredTurn };
    },
    onProjectionFinished({ itemId, recoveredTurn }) {
      if (workspaceTurns.get(itemId) === recoveredTurn) workspaceTurns.delete(itemId);
      page.followUps.drain(itemId);
    },
    onProjectionChanged: () => page.turns.syncWorkspaceGenerationControl(),
    onTerminal: showFinished,
  });

  async function showFinished({ task: finished, surface }: FinishedRecovery): Promise<void> {
    if (surface === 'page_chat') return page.pageChat.showFinishedTurn(finished);
    const tab = taskTabs.get(finished.id);
    // The user may have asked something else since, and an agent of the page may still be at work.
    if (tab?.snapshot?.lastTurnId !== finished.lastTurnId || page.connections.isConnecting(finished.id))
      return;
    const { reason, state } = membersOf(finished.result?.execution);
    const isLost = reason === 'execution_outcome_unknown' || state === 'interrupted';
    // An agent of the page has ended the turn itself.
    if (isLost && tab?.snapshot?.result?.status !== 'working') return;
    taskTabs.setSnapshot(finished.id, finished);
    // It must not take the screen from a page that the user has turned to.
    const isShown = task.snapshot().currentTaskId === finished.id && page.browser.selectedTaskOwnsSurface();
    if (!isShown) return void page.recentTasks.refreshTaskSwitcher();
    // Its page stays as it is, unless it has to give way to one on which something is asked. A plain answer opens none:
    // the one that an order was sent from would come up empty, as if nothing had been ordered.
    const { mode, status } = finished.result ?? {};
    const preserveBrowser = status !== 'needs_input' && (mode === 'chat' || browser.isBrowserPanelVisible());
    await page.history.restoreTaskHistory(finished.id, { taskTab: true, preserveBrowser });
    showInterruptedTaskStatus((finished.result ?? {}) as TaskResult, browserPanel);
  }
}
