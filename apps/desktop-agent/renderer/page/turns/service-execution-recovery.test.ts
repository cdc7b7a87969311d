import { expect, it } from 'vitest';
import type { FinishedRecovery } from '../../contracts/globals/service-execution-recovery.ts';
import { ServiceExecutionRecovery } from './service-execution-recovery.ts';
import { TaskExecutionScopes } from './task-execution-scopes.ts';

const item = { id: 'task', command: 'Sum it up', messages: [{ role: 'user' as const, text: 'Sum it up' }] };
const running = { turnId: 'turn', state: 'running' as const };
const ended = { ...running, state: 'terminal', result: { status: 'completed', assistantMessage: 'Done.' } };
const saved = { ...ended, historyPersisted: true };
const execution = (record: object | null) => ({ ok: true, execution: record });

/** Answers are laid ready in the order of the requests; one that is absent is a runtime out of reach. */
function openRecovery(answers: (object | undefined)[], onTerminal?: (finished: FinishedRecovery) => void) {
  const scopes = new TaskExecutionScopes();
  const requests: string[] = [];
  const finished: FinishedRecovery[] = [];
  const projections: string[] = [];
  const timers: { readonly callback: () => void; readonly delay: number }[] = [];
  const recovery = new ServiceExecutionRecovery<string>({
    async request(path) {
      requests.push(path);
      const answer = answers.shift();
      if (!answer) throw new Error('Out of reach.');
      return Response.json(answer);
    },
    scopes,
    startStream: () => () => projections.push('stream stopped') > 0,
    onProjectionStarted: ({ item }) => {
      projections.push('shown');
      return item.id;
    },
    onProjectionFinished: (projection) => projections.push(`${projection} let go`),
    onProjectionChanged: () => undefined,
    onTerminal(found) {
      finished.push(found);
      onTerminal?.(found);
    },
    schedule: (callback, delay) => timers.push({ callback, delay }),
  });

  /** Runs the next poll to its end and tells how long it had been put off; nothing once no poll is left. */
  async function poll(): Promise<number | undefined> {
    const timer = timers.shift();
    timer?.callback();
    await new Promise((resolve) => setImmediate(resolve));
    return timer?.delay;
  }
  return { recovery, scopes, requests, finished, projections, poll };
}

it('follows a turn to its end, over a runtime out of reach, and gives back what it held', async () => {
  const task = { ...item, lastTurnId: 'turn', messages: [] };
  const page = openRecovery([execution(running), undefined, execution(saved), { ok: true, task }]);
  expect(page.recovery.resume(item, running)).toBe(true);
  expect(page.recovery.resume(item, running)).toBe(true);
  expect(page.scopes.current('task')?.turnId).toBe('turn');

  expect([await page.poll(), await page.poll(), await page.poll(), await page.poll()]).toEqual([
    200,
    300,
    600,
    undefined,
  ]);
  expect(page.finished).toMatchObject([{ task, surface: 'workspace' }]);
  expect(page.requests.at(-1)).toBe('/api/task-history/task');
  expect(page.projections).toEqual(['shown', 'stream stopped', 'task let go']);
  expect(page.scopes.current('task')).toBeNull();
});

it.each([
  ['a turn that was not saved', ended, 'Done.'],
  ['a turn that the runtime has lost', null, expect.stringContaining('could not be confirmed')],
])('puts the answer of %s under its question', async (_what, record, text) => {
  const page = openRecovery([execution(record), { ok: false }]);
  page.recovery.resume(item, running);
  await page.poll();
  const [question] = item.messages;
  expect(page.finished).toMatchObject([
    { task: { lastTurnId: 'turn', messages: [question, { role: 'assistant', text }] } },
  ]);
});

it('asks again when the end could not be shown', async () => {
  let failures = 1;
  const page = openRecovery([execution(ended), execution(ended)], () => {
    if (failures-- > 0) throw new Error('The page was not ready.');
  });
  page.recovery.resume(item, running);
  expect([await page.poll(), await page.poll(), await page.poll()]).toEqual([200, 600, undefined]);
  expect(page.finished).toHaveLength(2);
});

it('leaves the task to a newer turn, at the start and later', async () => {
  const page = openRecovery([execution(ended)]);
  page.recovery.resume(item, running);
  page.scopes.start('task', 'workspace', { turnId: 'newer' });
  await page.poll();
  expect(page.finished).toEqual([]);
  expect(page.scopes.current('task')?.turnId).toBe('newer');
  expect(page.recovery.resume(item, running)).toBe(false);
});

it('only watches for the end of a turn that the page still shows itself', async () => {
  const page = openRecovery([execution(ended)]);
  const own = page.scopes.start('task', 'assistant', { turnId: 'turn' });
  page.recovery.resume(item, running, { surface: 'page_chat', viewId: 'view' });
  await page.poll();
  expect(page.projections).toEqual([]);
  expect(page.scopes.isCurrent(own)).toBe(true);
  expect(page.finished).toMatchObject([{ surface: 'page_chat', options: { viewId: 'view' } }]);
});

it('takes no turn for lost that an agent of the page works out', async () => {
  const page = openRecovery([execution(null), execution(null), { ok: false }]);
  const own = page.scopes.start('task', 'workspace', { turnId: 'turn' });
  page.recovery.resume(item, running);
  await page.poll();
  expect(page.finished).toEqual([]);
  page.scopes.finish(own);
  await page.poll();
  expect(page.finished).toHaveLength(1);
});

it('shows how a turn ended that the page of another window has worked out', async () => {
  const task = { ...item, lastTurnId: 'turn', result: { status: 'blocked' } };
  const saved = { ok: true, task };
  const atWork = { ok: true, task: { ...task, result: { status: 'working' } } };
  const page = openRecovery([execution(null), atWork, execution(null), saved, saved]);
  page.recovery.resume(item, running);
  await page.poll();
  expect(page.finished).toEqual([]);
  await page.poll();
  expect(page.finished).toMatchObject([{ task }]);

  const left = openRecovery(Array.from({ length: 200 }, (_, at) => (at % 2 ? atWork : execution(null))));
  left.recovery.resume(item, running);
  while ((await left.poll()) !== undefined);
  expect(left.finished).toMatchObject([{ task: { result: { outcomeUnknown: true } } }]);
});

it('offers to ask again when the runtime has died during an answer, and the page that had asked is gone', async () => {
  const task = { ...item, lastTurnId: 'turn', result: { status: 'working' } };
  const forgotten = Array.from({ length: 200 }, (_, at) => (at % 2 ? { ok: true, task } : execution(null)));
  const page = openRecovery([execution(running), ...forgotten]);
  page.recovery.resume(item, running);
  while ((await page.poll()) !== undefined);
  const result = { execution: { state: 'interrupted', retryable: true, executableCommand: 'Sum it up' } };
  expect(page.finished).toMatchObject([{ task: { result } }]);
});

it('leaves an answer as far as it was written when the runtime has died, to be asked for again', async () => {
  const draft = { turnId: 'turn', text: 'The first half of it' };
  const task = { ...item, lastTurnId: 'turn', result: { status: 'working' }, draft };
  const page = openRecovery([execution(null), { ok: true, task }]);
  page.recovery.resume(item, running);
  await page.poll();
  const [question] = item.messages;
  const answer = { role: 'assistant', text: expect.stringMatching(/^The first half of it\n.*interrupted/s) };
  const result = { execution: { retryable: true, executableCommand: 'Sum it up' } };
  expect(page.finished).toMatchObject([{ task: { messages: [question, answer], result } }]);
});

it('shows nothing when the saved task has gone on to another turn', async () => {
  const task = { ...item, lastTurnId: 'newer' };
  const page = openRecovery([execution(saved), { ok: true, task }]);
  page.recovery.resume(item, running);
  await page.poll();
  expect(page.finished).toEqual([]);
  expect(await page.poll()).toBeUndefined();
});
