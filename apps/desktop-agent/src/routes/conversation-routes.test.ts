/*
 * Drives the routes for history, tab state, permissions and executions as a page would, against a
 * runtime opened anew in each test. Some tests also reach into services or storage, either to set
 * up state that no request here creates or to see what a request left behind. The last test
 * gathers malformed requests and pins the message for each.
 */
import { expect, test } from 'vitest';

import { readRecentActionLog } from '#common/logs/profile-logs.ts';
import type { TaskHistoryEntry, TaskHistorySummary } from '#shared/turns/history.ts';
import { logAction } from '../storage/action-log.ts';
import { writeEvidenceCache } from '../storage/evidence-cache.ts';
import { openTestRuntime } from '../testing/open-test-runtime.ts';

const threadId = 'thread-1';
const task = { id: threadId, title: 'Trip', messages: [{ role: 'user', text: 'Plan a trip' }] };

test('a page saves, lists, opens and clears conversations', async () => {
  const { get, post, remove, services, rootDir } = await openTestRuntime();
  expect(await post('/api/task-history', { task })).toMatchObject({
    status: 200,
    body: { ok: true, task: { id: threadId } },
  });
  // An empty siteKey filters nothing, while the shop address below leaves out this task, which was
  // saved without a site.
  const { body: all } = await get('/api/task-history?siteKey=');
  expect(all.tasks).toMatchObject([{ id: threadId, preview: 'Plan a trip' }]);
  expect((await get('/api/task-history?siteKey=https%3A%2F%2Fshop.test')).body.tasks).toEqual([]);
  expect((await get(`/api/task-history/${threadId}`)).body.task).toMatchObject(task);

  // Puts something into the thread state, the evidence cache and the action log, so that the
  // checks after the clear have something to miss.
  const thread = services.threadStates.beginTurn(threadId, 'turn-0001');
  await thread.commit({ pendingTask: { action: 'send_email' } });
  await writeEvidenceCache(rootDir, { title: 'A page' }, threadId);
  await logAction(rootDir, 'Plan a trip', { ok: true }, new Date().toISOString());
  // Without an id in the path, the delete clears everything and not one entry.
  expect(await remove('/api/task-history')).toEqual({ status: 200, body: { ok: true } });
  expect(await get(`/api/task-history/${threadId}`)).toEqual({
    status: 404,
    body: { ok: false, error: 'Task history entry not found.' },
  });
  // The clear must reach past the history itself. A pending task or cached evidence left here
  // would outlive the conversation it belongs to.
  expect(await services.threadStates.get(threadId)).toMatchObject({
    pendingTask: null,
    evidenceCache: null,
  });
  expect(await readRecentActionLog(rootDir)).toEqual([]);
});

test('the list calls only those tasks at work that somebody works on', async () => {
  const { get, post, services } = await openTestRuntime();
  // Both entries are stored with the status working, and differ in id and in the way they are
  // saved.
  const working = { ...task, lastTurnId: 'turn-0001', result: { status: 'working' } };
  // As the process before this one left it.
  await services.taskHistory.saveTaskHistory({
    ...working,
    id: 'thread-left',
  } as unknown as TaskHistoryEntry);
  // Saved through the route of the running process, so it is listed as working. The entry written
  // straight to the store is listed as blocked, though its stored status is the same.
  await post('/api/task-history', { task: working });
  const { tasks } = (await get('/api/task-history')).body as { tasks: TaskHistorySummary[] };
  // Compared as a map from id to status, so the order of the list does not matter.
  expect(Object.fromEntries(tasks.map(({ id, status }) => [id, status]))).toEqual({
    'thread-left': 'blocked',
    [threadId]: 'working',
  });
});

test('a tab keeps its conversation until it is unbound from that very one', async () => {
  const { get, post, remove } = await openTestRuntime();
  // The id is encoded in the path, and the reply shows it decoded as "tab 1".
  const url = '/api/tab-assistant-state/tab%201';
  const bound = await post(url, { conversationId: threadId });
  expect(bound.body).toMatchObject({ ok: true, state: { tabId: 'tab 1', revision: 1 } });
  // Names another conversation than the bound one, so nothing is removed and the state reads
  // exactly as before. The delete after it names none and goes through.
  const other = await remove(url, { expectedConversationId: 'thread-2' });
  expect([other.body.removed, (await get(url)).body]).toEqual([false, bound.body]);
  expect((await remove(url)).body).toEqual({ ok: true, removed: true });
});

test('the settings of remembered leave change what is listed beside it', async () => {
  const { get, post } = await openTestRuntime();
  // 30 is one of the accepted periods; the last test sends 7 and gets the list of those allowed.
  expect((await post('/api/permissions/settings', { retentionDays: 30 })).status).toBe(200);
  expect(await get('/api/permissions')).toMatchObject({
    status: 200,
    body: { ok: true, grants: [], settings: { retentionDays: 30 } },
  });
});

test('a request that names nothing says what is wrong with it', async () => {
  const { get, post } = await openTestRuntime();
  const thread = 'A valid thread id is required.';
  // The second path holds a broken percent sequence, which has to give the same message as an id
  // that is merely invalid. "constructor" is a name that plain objects inherit, so a lookup by tab
  // id could find something nobody stored; it must be refused as an id.
  const replies = await Promise.all([
    get('/api/agent-executions/short'),
    get('/api/agent-executions/%E0%A4%A'),
    post(`/api/agent-executions/${threadId}/cancel`),
    get(`/api/agent-turn-stream/${threadId}?streamTurnId=short`),
    post('/api/reset-session'),
    get('/api/tab-assistant-state/constructor'),
    post('/api/task-history'),
    post('/api/permissions/settings', { retentionDays: 7 }),
  ]);
  // Promise.all keeps the order of the requests, so each row below belongs to the request at the
  // same place above.
  expect(replies.map(({ status, body }) => [status, body.error])).toEqual([
    [400, thread],
    [400, thread],
    [400, thread],
    [400, thread],
    [400, thread],
    [400, 'Invalid browser tab id.'],
    [400, 'Invalid task history id.'],
    [400, 'Permission retention must be 1, 30, 90, or 365 days.'],
  ]);
  // Both ids are well formed here but no such turn exists. That is a 409 with a null execution,
  // not a 400.
  const ended = await post(`/api/agent-executions/${threadId}/cancel`, { turnId: 'turn-0001' });
  expect(ended).toEqual({
    status: 409,
    body: { ok: false, cancelled: false, execution: null, error: 'This execution is no longer running.' },
  });
});
