import { membersOf } from '#shared/checks.ts';
import { readJsonRequest } from '../../runtime/body-readers.ts';
import type { RouteHandler, RouteReply, RouteRequest } from '../../runtime/route.ts';
import { createRouteTable } from '../../runtime/route-table.ts';
import { sendJson } from '../../runtime/send-json.ts';
import type { TaskHistory } from '../../turns/history/task-history.ts';
import type { CodexConnection } from './connection.ts';

export function createCodexConnectionRoutes(
  connection: CodexConnection,
  history: Pick<TaskHistory, 'getTaskHistory'>,
): RouteHandler {
  const answerWith = (ask: CodexConnection['status']) => async (request: RouteRequest, reply: RouteReply) => {
    if (readJsonRequest(request).privateSession === true) {
      return sendJson(reply, 400, { ok: false, message: 'Use a regular conversation to connect Codex.' });
    }
    try {
      sendJson(reply, 200, { ok: true, ...(await ask()) });
    } catch {
      const message = 'Codex could not connect. Retry when the local runtime is ready.';
      sendJson(reply, 503, { ok: false, state: 'unavailable', message });
    }
  };

  return createRouteTable({
    'POST /api/codex/status': answerWith(connection.status),
    'POST /api/codex/connect': answerWith(connection.connect),

    async 'POST /api/codex/session'(request, reply) {
      const { taskId, threadId } = readJsonRequest(request);
      const task = await history.getTaskHistory(String(taskId));
      const saved = membersOf(task?.result?.execution?.codexHandoff);
      sendJson(reply, 200, {
        ok: true,
        isSaved: !task?.privateSession && saved.taskId === taskId && saved.threadId === threadId,
      });
    },
  });
}
