import { expect, it, onTestFinished, vi } from 'vitest';
import type { ApiRequest, ApiResponse } from '../../../../contracts/globals/api.ts';
import type { TaskResult } from '../../../../contracts/tasks/task-turn.ts';
import { historySafeResult } from './history-safe-result.ts';
import { migrateLegacyTaskHistory, readLegacyTaskHistory } from './legacy-task-history.ts';
import { pageContext } from './page-context.ts';
import { createTaskHistorySaves } from './task-history-saves.ts';

const approval = (approvalPreview: object) => ({ reason: 'permission_required', approvalPreview });
const SUBJECT = { subject: { what: 'Send', where: 'Mail', toWhom: ['bob@example.com'] } };
const INVITATION = { requests: [{ body: { attendees: ['bob@example.com'] } }] };
const NOTE = { requests: [{ body: { notes: [{ pending: { tags: [{ name: 'Tea' }] } }] } }] };
const UNCONFIRMED = { run: { failure: { outcomeUnknown: true } } };
const lost = { approvalPreview: { unavailable: true } };

it.each<[string, object, object]>([
  ['drops what lies deep', { output: { total: 1, rows: [1] } }, { output: { total: 1 } }],
  ['keeps a whole proposal', approval({ rows: [{ a: [1] }] }), approval({ rows: [{ a: [1] }] })],
  ['keeps the guests of an invitation', approval(INVITATION), approval(INVITATION)],
  ['keeps the guests of a sent one', { output: { attendees: ['eva'] } }, { output: { attendees: ['eva'] } }],
  ['keeps what an app takes, however deep', approval(NOTE), approval(NOTE)],
  ['keeps to whom a proposal goes', { permission: SUBJECT }, { permission: SUBJECT }],
  ['keeps that a run may have done what it failed at', UNCONFIRMED, UNCONFIRMED],
  ['offers no proposal without its picture', approval({ kind: 'image', dataUrl: 'data:' }), lost],
  [
    'offers no proposal that has lost a part',
    approval({ guests: Array.from({ length: 101 }, (_, guest) => guest) }),
    lost,
  ],
  ['forgets codes of a sign-in', { needsLogin: true, userCode: 'AB12-CD34' }, { needsLogin: true }],
  [
    'redacts what steps call sensitive',
    {
      movieRecommendations: {
        stepRuns: [{ id: 's', sensitiveOutputFields: ['password'], output: { password: 'x', user: 'me' } }],
        output: { s: { password: 'x' } },
      },
    },
    {
      movieRecommendations: {
        stepRuns: [{ output: { password: '[redacted]', user: 'me' } }],
        output: { s: { password: '[redacted]' } },
      },
    },
  ],
])('a saved result %s', (_what, execution, kept) => {
  const safe = historySafeResult({ ok: true, execution } as TaskResult);
  expect(safe).toMatchObject({ ok: true, execution: kept });
  expect(JSON.stringify(safe)).not.toMatch(/dataUrl|userCode|rows":\[1\]/);
});

it('a result that cannot be written down is saved as lost', () => {
  const result: Record<string, unknown> = { ok: true };
  result.self = result;
  expect(historySafeResult(result)).toMatchObject({ ok: false, status: 'blocked' });
});

it.each([
  ['its own page', { browserContext: { kind: 'task', url: 'https://a.example' } }, 'https://a.example/'],
  [
    'no page with a login in it',
    { browserContext: { kind: 'task', url: 'https://me@a.example' } },
    undefined,
  ],
  ['the page beside it', {}, 'https://beside.example/'],
] as const)('a task belongs to %s', (_what, item, url) => {
  expect(pageContext(item, 'https://beside.example')?.url).toBe(url);
});

/** A runtime that refuses the tasks with these titles. */
function openRuntime(...titles: readonly string[]) {
  const refused = new Set(titles);
  const taken: string[] = [];
  const request: ApiRequest = async (_path, options) => {
    const { task } = JSON.parse(String(options?.body));
    const ok = !refused.has(task.title);
    taken.push(task.title);
    return { ok, status: ok ? 200 : 500, json: async () => ({ ok, task, error: 'Full.' }) } as ApiResponse;
  };
  return { request, taken, refused };
}

it('saves a task in the order of its changes, also after one that failed', async () => {
  const { request, taken } = openRuntime('first');
  const { promise: isReady, resolve: letFirstGo } = Promise.withResolvers<void>();
  const slow: ApiRequest = async (...call) => isReady.then(() => request(...call));
  const warnings: string[] = [];
  const { saveTaskHistory, taskHistoryUnsaved } = createTaskHistorySaves((text) => warnings.push(text));
  const first = saveTaskHistory(slow, { id: 'task', title: 'first' });
  const second = saveTaskHistory(request, { id: 'task', title: 'second' });
  expect(taskHistoryUnsaved('task')).toBe(true);
  letFirstGo();
  await expect(first).rejects.toThrow('Full.');
  await second;
  expect(taken).toEqual(['first', 'second']);
  expect(taskHistoryUnsaved('task')).toBe(false);
  for (let tries = 0; tries < 2; tries++) {
    await saveTaskHistory(request, { id: 'task', title: 'first' }).catch(() => undefined);
  }
  expect(taskHistoryUnsaved('task')).toBe(true);
  // Once each time that it begins to fail.
  expect(warnings).toEqual(['This task isn’t saved. Full.', 'This task isn’t saved. Full.']);
});

it('tries a refused task again until the runtime takes it, but none of a history that was deleted', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { request, taken, refused } = openRuntime('task', 'other');
  const { saveTaskHistory, taskHistoryUnsaved, forgetUnsavedTasks } = createTaskHistorySaves(() => {});
  const whenSaved = vi.fn();
  const save = (title: string) =>
    saveTaskHistory(request, { id: title, title }, whenSaved).catch(() => undefined);
  await save('task');
  await vi.advanceTimersByTimeAsync(4_000);
  expect(whenSaved).not.toHaveBeenCalled();
  refused.delete('task');
  await vi.advanceTimersByTimeAsync(10_000);
  expect(taken).toEqual(['task', 'task', 'task']);
  expect(taskHistoryUnsaved('task')).toBe(false);
  expect(whenSaved).toHaveBeenCalledOnce();

  await save('other');
  forgetUnsavedTasks();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(taken).toHaveLength(4);
});

it('tasks of an older version leave the page only when the runtime has them', async () => {
  localStorage.setItem('orvan.taskHistory.v1', '[{"id":"a","title":"a"},{"id":"b","title":"b"}]');
  const { saveTaskHistory } = createTaskHistorySaves(() => {});
  await migrateLegacyTaskHistory(openRuntime('b').request, saveTaskHistory);
  expect(readLegacyTaskHistory()).toEqual([{ id: 'b', title: 'b' }]);
  await migrateLegacyTaskHistory(openRuntime().request, saveTaskHistory);
  expect(localStorage.getItem('orvan.taskHistory.v1')).toBeNull();
});
