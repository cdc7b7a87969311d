import { clearActionLog } from '#common/logs/profile-logs.ts';
import { isFilledText, membersOf } from '#shared/checks.ts';
import type { TaskHistoryEntry, TaskHistorySummary } from '#shared/turns/history.ts';
import { readJsonRequest } from '../runtime/body-readers.ts';
import type { RouteHandler } from '../runtime/route.ts';
import { createRouteTable } from '../runtime/route-table.ts';
import { decodeTarget, queryOf } from '../runtime/route-target.ts';
import { sendJson } from '../runtime/send-json.ts';
import type { RuntimeServices } from '../runtime/services.ts';
import { clearAllEvidence } from '../storage/evidence-cache.ts';

/** The conversations of the profile, listed, opened, saved by the pages that show them, and forgotten. */
export function createTaskHistoryRouteHandler({
  rootDir,
  taskHistory,
  threadStates,
  proposals,
  chatDocuments,
  agentTurnExecutions,
}: Pick<
  RuntimeServices,
  'rootDir' | 'taskHistory' | 'agentTurnExecutions' | 'threadStates' | 'proposals' | 'chatDocuments'
>): RouteHandler {
  /** A task that was at work when the application ended is settled once it is opened; until then, nobody works on it. */
  const asItStands = (task: Readonly<TaskHistorySummary>): Readonly<TaskHistorySummary> =>
    task.status === 'working' && !agentTurnExecutions.snapshot(task.id)
      ? { ...task, ok: false, status: 'blocked' }
      : task;

  return createRouteTable({
    async 'GET /api/task-history?'(request, reply) {
      const siteKey = queryOf(request).get('siteKey') ?? '';
      const tasks = await taskHistory.listTaskHistory({ siteKey });
      sendJson(reply, 200, { ok: true, tasks: tasks.map(asItStands) });
    },
    async 'GET /api/task-history/*'(_request, reply, id) {
      const task = await taskHistory.getTaskHistory(decodeTarget(id));
      if (task) sendJson(reply, 200, { ok: true, task });
      else sendJson(reply, 404, { ok: false, error: 'Task history entry not found.' });
    },
    async 'POST /api/task-history'(request, reply) {
      const { task } = readJsonRequest(request);
      const { id, lastTurnId, result } = membersOf(task);
      // Now: other windows hear of the save, and ask at once who works on the turn.
      const { status } = membersOf(result);
      const turn = isFilledText(id) && isFilledText(lastTurnId) ? ([id, lastTurnId] as const) : null;
      if (turn && status === 'working') agentTurnExecutions.expect(...turn);
      // What a page knows of a result that the runtime stored is at best as new.
      const stored = await taskHistory.saveTaskHistory(task as TaskHistoryEntry, {
        preserveExecution: true,
      });
      // One that asks may be saved in the midst of its turn.
      if (turn && status !== 'working' && status !== 'needs_input') agentTurnExecutions.expectNoMore(...turn);
      sendJson(reply, 200, { ok: true, task: stored });
    },
    async 'DELETE /api/task-history'(_request, reply) {
      await taskHistory.clearTaskHistory();
      // What the agent saw would bring a cleared conversation back to its next turn.
      await clearAllEvidence(rootDir);
      // It holds what the person asked for, in their words.
      await clearActionLog(rootDir);
      await chatDocuments.clearChatAttachments();
      await proposals.clear();
      threadStates.clear();
      sendJson(reply, 200, { ok: true });
    },
  });
}
