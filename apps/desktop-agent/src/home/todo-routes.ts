import { isOneOf, textOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { REPORTED_TODO_STATUSES, type TodoRecord } from '#shared/home/contract.ts';
import { LONGEST_WAY_MS } from '../execution/execution-registry.ts';
import { readJsonRequest } from '../runtime/body-readers.ts';
import type { RouteHandler } from '../runtime/route.ts';
import { createRouteTable } from '../runtime/route-table.ts';
import { sendJson } from '../runtime/send-json.ts';
import type { RuntimeServices } from '../runtime/services.ts';
import { trimmed } from './store.ts';
import type { Todos } from './todos.ts';

export function createTodoRouteHandler(
  todos: Todos,
  { agentTurnExecutions }: Pick<RuntimeServices, 'agentTurnExecutions'>,
): RouteHandler {
  function prepare(id: string) {
    return todos.prepareTodoById(id).catch((error) =>
      todos.updateTodo(id, {
        status: 'failed',
        error: errorMessage(error) || 'Could not prepare groundwork.',
      }),
    );
  }

  /**
   * Whether something still works on a to-do. The window in which an automation ran for it may have been
   * closed.
   */
  function isAtWork({ taskHistoryId, updatedAt }: TodoRecord): boolean {
    const isJustBegun = Date.now() - Date.parse(updatedAt) < LONGEST_WAY_MS;
    return isJustBegun || agentTurnExecutions.snapshot(taskHistoryId ?? '')?.state === 'running';
  }

  return createRouteTable({
    async 'GET /api/todos'(_request, reply) {
      await todos.reopenInterruptedTodos(isAtWork);
      sendJson(reply, 200, {
        ok: true,
        todos: await todos.listTodos(),
        activity: await todos.listDailyTodoLog(),
      });
    },
    async 'POST /api/todos'(request, reply) {
      const body = readJsonRequest(request);
      const added = await todos.addTodo(body);
      sendJson(reply, 200, { ok: true, todo: body.autoPrepare === true ? await prepare(added.id) : added });
    },
    async 'POST /api/todos/status'(request, reply) {
      const body = readJsonRequest(request);
      const [id, status] = [trimmed(body.id), trimmed(body.status)];
      if (!id || !isOneOf(status, REPORTED_TODO_STATUSES)) {
        return sendJson(reply, 400, { ok: false, error: 'Todo id and valid status are required.' });
      }
      const todo = await todos.reportTodo(id, {
        status,
        taskHistoryId: trimmed(body.taskHistoryId),
        error: textOf(body.error),
      });
      return sendJson(reply, 200, { ok: true, todo, activity: await todos.listDailyTodoLog() });
    },
    async 'POST /api/todos/delete'(request, reply) {
      const id = trimmed(readJsonRequest(request).id);
      if (!id) return sendJson(reply, 400, { ok: false, error: 'Todo id is required.' });
      const todo = await todos.deleteTodo(id);
      // Nobody wants any more what is still being done for it.
      if (todo.status === 'running' && todo.taskHistoryId) agentTurnExecutions.cancel(todo.taskHistoryId);
      return sendJson(reply, 200, { ok: true, todo, activity: await todos.listDailyTodoLog() });
    },
  });
}
