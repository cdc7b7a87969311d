import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { membersOf } from '#shared/checks.ts';
import { createStoppedTaskResult } from '#shared/tasks/stopped-result.ts';
import type { ActionName } from '#shared/turns/action-names.ts';
import type { SavedMessage, TaskHistoryEntry } from '#shared/turns/history.ts';
import { INTERRUPTED } from '#shared/turns/interrupted.ts';
import { recordedWorkflowTaskResult } from '../../workflows/turns/replay-results.ts';
import { createTaskHistory, type TaskHistory } from './task-history.ts';

const TASK = 'thread-1';
const asked = (text: string): SavedMessage => ({ role: 'user', text });
const answered = (text: string): SavedMessage => ({ role: 'assistant', text, route: '' });
const completed = (assistantMessage: string) =>
  ({ ok: true, status: 'completed', assistantMessage }) as const;
const working = { status: 'working' } as const;
const isCurrent = () => true;
const isOvertaken = () => false;

let rootDir: string;
let history: TaskHistory;

beforeEach(async () => {
  rootDir = await mkdtemp(join(tmpdir(), 'history-'));
  history = createTaskHistory({ rootDir, labelForService: (service) => `The ${service}` });
});

afterEach(() => rm(rootDir, { recursive: true, force: true }));

function entry(members: Partial<TaskHistoryEntry> = {}): TaskHistoryEntry {
  return {
    id: TASK,
    title: 'Task',
    command: 'Do it',
    startedAt: '2026-01-01T10:00:00.000Z',
    updatedAt: '2026-01-01T10:00:00.000Z',
    messages: [],
    browserContext: null,
    ...members,
  };
}

/** A turn as a caller reports it that keeps no history of its own. */
function bareTurn(turn: string, question: string, answer: string) {
  return entry({ title: question, lastTurnId: turn, messages: [asked(question)], result: completed(answer) });
}

test('the turns of a thread make one conversation, also across a restart', async () => {
  await history.saveFinishedTurn(bareTurn('turn-one', 'Next', 'Done.'), isCurrent);
  const restarted = createTaskHistory({ rootDir, labelForService: String });
  expect(await restarted.saveFinishedTurn(bareTurn('turn-two', 'Next', 'Done again.'), isCurrent)).toBe(true);
  expect(await restarted.saveFinishedTurn(bareTurn('turn-old', 'Late', 'Too late.'), isOvertaken)).toBe(
    false,
  );

  expect(await restarted.getTaskHistory(TASK)).toMatchObject({
    title: 'Next',
    lastTurnId: 'turn-two',
    messages: [
      ...[asked('Next'), answered('Done.'), asked('Next'), answered('Done again.')],
      ...[asked('Late'), answered('Too late.')],
    ],
    result: { assistantMessage: 'Done again.' },
  });
});

test('all windows are told of what is added beside the turns of a task, and not of a draft', async () => {
  const announce = vi.fn();
  const told = createTaskHistory({ rootDir, labelForService: String, announce });
  await told.saveTaskHistory(entry({ revision: 2 }));
  announce.mockClear();
  await told.changeTaskHistory(TASK, (known) => ({ ...known, draft: { turnId: 'turn', text: 'He' } }));
  expect(announce).not.toHaveBeenCalled();
  await told.changeTaskHistory(TASK, (known) => ({ ...known, revision: 3, messages: [answered('Sent.')] }));
  expect(announce).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ taskId: TASK, revision: 3 }));
});

test.each([
  ['turn-one', 'turn-two'],
  ['turn-two', 'turn-one'],
])('two windows that ask at once both find their answers, also when %s ends first', async (...order) => {
  const talk = [asked('Hello'), answered('Hi.')];
  const inWindow = (lastTurnId: string) =>
    entry({ revision: 2, lastTurnId, messages: [...talk, asked(lastTurnId)] });
  await history.saveTaskHistory({ ...inWindow('turn-one'), result: working }, { preserveExecution: true });
  for (const turn of order) {
    const ended = { ...inWindow(turn), result: completed(`${turn} done`) };
    const isLast = turn === 'turn-two';
    expect(await history.saveFinishedTurn(ended, () => isLast)).toBe(isLast || order[0] === turn);
  }
  const saved = await history.getTaskHistory(TASK);
  expect(saved?.result).toEqual(completed('turn-two done'));
  expect(saved?.messages.map(({ text }) => text)).toEqual([
    ...['Hello', 'Hi.', 'turn-one', 'turn-one done', 'turn-two', 'turn-two done'],
  ]);
});

test('an answer takes the place of the word that its turn was interrupted, also after the next question', async () => {
  const first = entry({ revision: 1, lastTurnId: 'turn-one', messages: [asked('One')] });
  const given = answered(INTERRUPTED);
  const next = { revision: 2, lastTurnId: 'turn-two', messages: [asked('One'), given, asked('Two')] };
  await history.saveTaskHistory({ ...first, ...next, result: working }, { preserveExecution: true });
  await history.saveFinishedTurn({ ...first, result: completed('One done.') }, isOvertaken);
  await history.saveFinishedTurn({ ...first, ...next, result: completed('Two done.') }, isCurrent);
  const saved = await history.getTaskHistory(TASK);
  expect(saved?.messages.map(({ text }) => text)).toEqual(['One', 'One done.', 'Two', 'Two done.']);
});

test('no window saves away what others have asked, also when it never hears of them', async () => {
  interface Window {
    revision: number;
    messages: SavedMessage[];
  }
  const askIn = async (window: Window, question: string) => {
    const lastTurnId = `turn-${question}`;
    window.messages = [...window.messages, asked(question)];
    window.revision += 1;
    const picture = entry({ ...window, lastTurnId });
    await history.saveTaskHistory({ ...picture, result: working }, { preserveExecution: true });
    const result = completed(`${question} done`);
    await history.saveFinishedTurn({ ...picture, result }, isCurrent);
    // A page may show an answer in other words than the runtime.
    window.messages = [
      ...window.messages,
      { role: 'assistant', text: `${question}: done`, pdfExportable: true },
    ];
    await history.saveTaskHistory(
      { ...picture, messages: window.messages, result },
      { preserveExecution: true },
    );
  };
  const one: Window = { revision: 0, messages: [] };
  await askIn(one, 'one');
  const two = { ...one };
  await askIn(two, 'two');
  await history.saveFinishedTurn(bareTurn('turn-spoken', 'spoken', 'spoken done'), isCurrent);
  await askIn(one, 'three');
  await askIn(two, 'four');
  const said = (await history.getTaskHistory(TASK))?.messages.map(({ text }) => text.replace(':', ''));
  expect(said).toEqual(
    ['one', 'two', 'spoken', 'three', 'four'].flatMap((question) => [question, `${question} done`]),
  );
});

test('a conversation that began without a turn goes on with one', async () => {
  await history.saveTaskHistory(
    entry({
      title: 'Jobs',
      revision: 2,
      messages: [answered('Two found.')],
      result: completed('Two found.'),
    }),
  );
  expect(await history.saveFinishedTurn(bareTurn('turn-one', 'More?', 'No.'), isCurrent)).toBe(true);
  expect(await history.getTaskHistory(TASK)).toMatchObject({
    title: 'Jobs',
    messages: [answered('Two found.'), asked('More?'), answered('No.')],
    result: completed('No.'),
  });
});

test('a window that opened the task long ago adds its turn to what others did since', async () => {
  const talk = [asked('Hello'), answered('Hi.')];
  const since = [...talk, asked('More'), answered('More done.')];
  await history.saveTaskHistory(
    entry({ revision: 8, lastTurnId: 'turn-more', messages: since, result: completed('More done.') }),
  );
  const late = entry({ revision: 3, lastTurnId: 'turn-late', messages: [...talk, asked('Late')] });
  await history.saveTaskHistory({ ...late, result: working }, { preserveExecution: true });
  expect(await history.saveFinishedTurn({ ...late, result: completed('Late done.') }, isCurrent)).toBe(true);
  expect(await history.getTaskHistory(TASK)).toMatchObject({
    revision: 9,
    lastTurnId: 'turn-late',
    messages: [...since, asked('Late'), answered('Late done.')],
    result: completed('Late done.'),
  });
});

test('the end of a turn settles a newer picture of it at work, but not that of another turn', async () => {
  const shown = entry({
    revision: 5,
    lastTurnId: 'turn-one',
    messages: [asked('A'), asked('B')],
    result: working,
  });
  await history.saveTaskHistory(shown);
  const ended = {
    ...shown,
    revision: 4,
    messages: [asked('A'), answered('First.')],
    result: completed('First.'),
  };

  expect(await history.saveFinishedTurn({ ...ended, lastTurnId: 'turn-two' }, isCurrent)).toBe(false);
  expect(await history.saveFinishedTurn(ended, isCurrent)).toBe(true);
  expect(await history.getTaskHistory(TASK)).toMatchObject({
    revision: 6,
    messages: [asked('A'), answered('First.'), asked('B')],
    result: completed('First.'),
  });
});

test('what another window has approved meanwhile does not take the place of an answer', async () => {
  const before = [asked('Save it'), answered('Approve?'), asked('Explain tides')];
  const page = entry({ revision: 2, lastTurnId: 'turn-two', messages: before, result: working });
  await history.saveTaskHistory(page);
  const outcome = answered('> Save it\n\nSaved.');
  await history.saveTaskHistory({
    ...page,
    revision: 3,
    messages: [...before, outcome, asked('Yes'), outcome],
  });
  await history.saveFinishedTurn({ ...page, result: completed('The moon pulls.') }, isCurrent);
  expect(await history.getTaskHistory(TASK)).toMatchObject({
    messages: [...before, outcome, answered('The moon pulls.'), asked('Yes'), outcome],
  });
});

test('a page that still holds the last result does not put it below the next question', async () => {
  const talk = [asked('One'), answered('One done.')];
  const page = entry({ revision: 1, lastTurnId: 'turn-one', messages: talk, result: completed('One done.') });
  const next = { ...page, revision: 2, lastTurnId: 'turn-two', messages: [...talk, asked('Two')] };
  await history.saveTaskHistory({ ...next, result: working }, { preserveExecution: true });
  await history.saveTaskHistory({ ...page, messages: next.messages }, { preserveExecution: true });
  expect(await history.getTaskHistory(TASK)).toMatchObject({ messages: next.messages, result: working });
});

test('a page changes everything but the result of a turn that has ended', async () => {
  await history.saveTaskHistory(entry({ revision: 5, lastTurnId: 'turn-one', result: completed('True.') }));
  const page = entry({ revision: 6, lastTurnId: 'turn-one', title: 'Renamed', result: completed('Short') });
  const saved = await history.saveTaskHistory(page, { preserveExecution: true });
  expect(saved).toMatchObject({ revision: 6, title: 'Renamed', result: completed('True.') });

  const stale = await history.saveTaskHistory(
    { ...page, revision: 5, title: 'Stale' },
    { preserveExecution: true },
  );
  expect(stale.title).toBe('Renamed');
  const followUp = { ...page, revision: 7, lastTurnId: 'turn-two', result: working };
  expect(await history.saveTaskHistory(followUp, { preserveExecution: true })).toMatchObject({
    result: working,
  });
});

test('the connection agent, which runs in the page, keeps how far it has come', async () => {
  const at = (stage: string) => {
    const execution = { ok: false, action: 'mcp_connection_input', mcpConnectionState: { stage } };
    const result = { ok: false, status: 'needs_input', execution } as TaskHistoryEntry['result'];
    return entry({ revision: 5, lastTurnId: 'turn-one', result });
  };
  await history.saveTaskHistory(at('choose_server'), { preserveExecution: true });
  expect(await history.saveTaskHistory(at('awaiting_login'), { preserveExecution: true })).toMatchObject({
    result: { execution: { mcpConnectionState: { stage: 'awaiting_login' } } },
  });
});

test('an automation whose questions were closed waits for nothing', async () => {
  const execution = { ok: false, action: 'workflow_input' };
  const asking = { ok: false, status: 'needs_input', execution } as TaskHistoryEntry['result'];
  const save = (result: TaskHistoryEntry['result']) =>
    history.saveTaskHistory(entry({ lastTurnId: 'turn-one', result }), { preserveExecution: true });
  await save(asking);
  const closed = createStoppedTaskResult({ message: 'Cancelled.' });
  expect((await save(closed)).result).toEqual(closed);
  expect((await save(asking)).result).toEqual(closed);
});

test.each([
  { reason: 'workflow_recording_required' },
  { initialMessageRole: 'assistant', needsUserInput: true },
])('a task that was begun to show something waits for nothing once that was tested: %j', async (begun) => {
  const save = async (status: string, execution: object) => {
    const result = { status, execution } as TaskHistoryEntry['result'];
    const saved = entry({ lastTurnId: 'turn-one', result });
    return (await history.saveTaskHistory(saved, { preserveExecution: true })).result?.status;
  };
  await save('needs_input', { action: 'sandboxed_browser_steps', ...begun });
  expect(await save('blocked', { action: 'sandboxed_browser_steps' })).toBe('needs_input');
  expect(await save('completed', { action: 'recorded_workflow_replay' })).toBe('completed');
});

test('an automation, which the page drives, keeps what it waits for last, and its end', async () => {
  const save = async (status: string, reason: string | null, workflowRunId = 'run') => {
    const execution = { ok: false, action: 'composed_workflow', workflowRunId, reason };
    const result = { ok: false, status, execution } as TaskHistoryEntry['result'];
    const saved = entry({ revision: 5, lastTurnId: 'turn-one', result });
    const { result: kept } = await history.saveTaskHistory(saved, { preserveExecution: true });
    return [kept?.status, membersOf(kept?.execution).reason];
  };
  await save('needs_input', 'approval');
  const login = ['needs_input', 'google_workspace_login_required'] as const;
  expect(await save('blocked', null, 'other run')).toEqual(['needs_input', 'approval']);
  expect(await save(...login)).toEqual(login);
  expect(await save('completed', null)).toEqual(['completed', null]);
  expect(await save(...login)).toEqual(['completed', null]);
});

test('how an automation ended is kept, also when something else was said while it waited', async () => {
  const asksLeave = { ...answered('May I?'), waitingRunId: 'run' };
  const save = async (result: object) => {
    const messages = [asked('Run it'), asksLeave, asked('Only the first'), answered('All right.')];
    const page = entry({ revision: 5, lastTurnId: 'turn-two', messages, result: result as never });
    return (await history.saveTaskHistory(page, { preserveExecution: true })).result;
  };
  const endOf = (workflowRunId: string) => ({ ok: false, status: 'blocked', execution: { workflowRunId } });
  const answer = completed('All right.');
  await save(answer);
  expect(await save(endOf('other run'))).toEqual(answer);
  expect(await save(endOf('run'))).toEqual(endOf('run'));
  expect(await save(answer)).toEqual(endOf('run'));
});

test('a no takes back nothing that was approved before it', async () => {
  const result = { ...completed('Discarded.'), execution: { ok: true, reason: 'proposal_refused' } } as never;
  const decided = (isApproved: boolean) => ({
    ...answered('May I?'),
    decision: { text: 'x', what: 'Send it', isApproved, at: '' },
  });
  const list = async (...messages: SavedMessage[]) => {
    await history.saveTaskHistory(entry({ result, messages }));
    return history.listTaskHistory();
  };
  expect(await list(decided(false))).toMatchObject([{ discarded: true }]);
  const [task] = await list(decided(true), decided(false));
  expect(task).toMatchObject({ partlyDone: true });
  expect(task).not.toHaveProperty('discarded');
});

test.each([
  [true, undefined],
  [false, true],
])('an automation that was replayed to its end: %s', async (isCompleted, partlyDone) => {
  const replay = {
    completed: isCompleted,
    answer: 'The basket is filled.',
    stepCount: 2,
    url: '',
    title: '',
  };
  const timing = { startedAt: '', totalMs: 0 };
  const result = recordedWorkflowTaskResult({ id: 'order' } as never, replay as never, timing);
  await history.saveTaskHistory(entry({ result }));
  expect((await history.listTaskHistory())[0]?.partlyDone).toBe(partlyDone);
});

test.each([
  [{ status: 'working', assistantMessage: 'Soon' }, [], []],
  [{ error: ' It failed. ' }, [asked('Do it')], [asked('Do it'), answered('It failed.')]],
  [completed('Other words'), [answered('Said')], [answered('Said')]],
  [
    { assistantMessage: 'Done', execution: { ok: true, route: { route: 'mcp' } } },
    [{ role: 'assistant', text: 'Done' }],
    [{ role: 'assistant', text: 'Done', route: 'mcp' }],
  ],
  [
    { execution: { message: 'Clicked', action: 'sandboxed_browser_steps' } },
    [],
    [{ role: 'assistant', text: 'Clicked', route: 'browser' }],
  ],
])('the result %j completes the conversation', async (result, messages, expected) => {
  const saved = await history.saveTaskHistory(entry({ result, messages } as Partial<TaskHistoryEntry>));
  expect(saved.messages).toEqual(expected);
});

test('tasks are listed by site, newest first', async () => {
  const onSite = (id: string, url: string, updatedAt: string) =>
    entry({ id, updatedAt, browserContext: { kind: 'task', url }, messages: [asked('Last words')] });
  await history.saveTaskHistory(onSite('task-older', 'https://www.shop.test:443/a', '2026-01-01'));
  await history.saveTaskHistory(onSite('task-newer', 'https://shop.test/b', '2026-01-03'));
  await history.saveTaskHistory(onSite('task-hidden', 'https://jo:pw@shop.test/', '2026-01-04'));
  await history.saveTaskHistory(
    entry({ id: 'task-elsewhere', updatedAt: '2026-01-02', result: completed('Yes') }),
  );
  const early = {
    id: 'task-early',
    result: { execution: { url: 'https://shop.test/old', reason: 'request_cancelled' } },
  };
  await writeFile(join(rootDir, 'data/task-history/task-early.json'), JSON.stringify(early));
  await writeFile(join(rootDir, 'data/task-history/notes.txt'), 'no task');

  const tasks = await history.listTaskHistory();
  expect(tasks.map(({ id }) => id)).toEqual([
    'task-hidden',
    'task-newer',
    'task-elsewhere',
    'task-older',
    'task-early',
  ]);
  expect(tasks[1]).toMatchObject({ browserHost: 'shop.test', ok: false, preview: 'Last words' });
  expect(tasks[2]).toMatchObject({ browserSiteKey: null, ok: true, status: 'completed', preview: 'Yes' });
  expect(tasks.map(({ stopped }) => stopped)).toEqual([undefined, undefined, undefined, undefined, true]);
  const ofSite = await history.listTaskHistory({ siteKey: 'https://shop.test' });
  expect(ofSite.map(({ id }) => id)).toEqual(['task-newer', 'task-older', 'task-early']);

  await history.clearTaskHistory();
  expect(await history.listTaskHistory()).toEqual([]);
  await history.clearTaskHistory();
});

test('a list knows what has happened to the files since the last one', async () => {
  const titles = async () => (await history.listTaskHistory()).map(({ title }) => title).sort();
  const saveAs = (id: string, title: string, by = history) => by.saveTaskHistory(entry({ id, title }));
  const fileOf = (id: string) => join(rootDir, `data/task-history/${id}.json`);
  await saveAs('task-kept', 'Kept');
  await saveAs('task-gone', 'Gone');
  await saveAs('task-torn', 'Torn');
  expect(await titles()).toEqual(['Gone', 'Kept', 'Torn']);

  await saveAs('task-kept', 'Renamed');
  await rm(fileOf('task-gone'));
  await writeFile(fileOf('task-torn'), '{"version": 1, "ent');
  // Its copy stands in.
  expect(await titles()).toEqual(['Renamed', 'Torn']);
  expect(await readdir(join(rootDir, 'data/task-history'))).toContainEqual(
    expect.stringMatching(/^task-torn\.json\.corrupt-/),
  );

  // A turn may outlive the profile that it began in.
  await saveAs('task-kept', 'Done', createTaskHistory({ rootDir, labelForService: String }));
  expect(await titles()).toEqual(['Done', 'Torn']);
});

test('the task that was done stands in the place of the one that asked to be taught', async () => {
  const teaching = entry({
    result: {
      ok: true,
      status: 'needs_input',
      pendingTask: { action: 'user_steps' },
      execution: { ok: false, reason: 'workflow_recording_required' },
    },
  });
  const done = (id: string, action: ActionName, updatedAt: string) =>
    entry({
      id,
      updatedAt,
      command: ' do  IT',
      result: { ...completed('Done'), execution: { ok: true, action } },
    });
  await history.saveTaskHistory(teaching);
  await history.saveTaskHistory(done('task-browser', 'sandboxed_browser_steps', '2026-01-03'));
  expect(await history.getTaskHistory(TASK)).toMatchObject({ id: TASK });
  await history.saveTaskHistory(done('task-typed', 'send_email', '2026-01-02'));
  expect(await history.getTaskHistory(TASK)).toMatchObject({ id: 'task-typed' });
  expect((await history.listTaskHistory()).map(({ id }) => id)).toEqual(['task-browser', 'task-typed']);
});

test('a secret typed into a message never lies on disk, and one stored earlier goes with the next look', async () => {
  const secret = 'k3y-4f9a8b7c6d5e';
  const details = { retryRequest: { message: `use api key ${secret}` } };
  const result = { ...completed('Done'), details };
  await history.saveTaskHistory(entry({ messages: [asked(`api key: ${secret}`)], result }));
  const file = join(rootDir, 'data/task-history/thread-1.json');
  expect(await readFile(file, 'utf8')).not.toContain(secret);

  await writeFile(file, JSON.stringify({ version: 1, entry: entry({ command: `api key ${secret}` }) }));
  await history.listTaskHistory();
  expect(await readFile(file, 'utf8')).not.toContain(secret);
  expect(await readFile(`${file}.copy`, 'utf8')).not.toContain(secret);
  expect(await readdir(join(rootDir, 'data/task-history'))).toHaveLength(2);
});

test('looking at an old entry never undoes what is saved meanwhile', async () => {
  const file = join(rootDir, 'data/task-history/thread-1.json');
  await history.saveTaskHistory(entry());
  await writeFile(
    file,
    JSON.stringify({ version: 1, entry: entry({ command: 'api key k3y-4f9a8b7c6d5e' }) }),
  );
  await Promise.all([history.getTaskHistory(TASK), history.saveTaskHistory(entry({ title: 'Renamed' }))]);
  expect(await history.getTaskHistory(TASK)).toMatchObject({ title: 'Renamed', command: 'Do it' });
});

test('a missing connection is shown by its name', async () => {
  const execution = { ok: false, reason: 'provider_connection_required', provider: 'shop' } as const;
  await history.saveTaskHistory(entry({ result: { ...completed(''), execution } }));
  expect(await history.getTaskHistory(TASK)).toMatchObject({
    result: { execution: { providerLabel: 'The shop' } },
  });
});

test.each(['short', '../../escape', null])('%j is no task', async (id) => {
  const refused = 'Invalid task history id.';
  await expect(history.getTaskHistory(id as string)).rejects.toThrow(refused);
  await expect(history.saveTaskHistory({ id } as TaskHistoryEntry)).rejects.toThrow(refused);
  expect(await readdir(rootDir)).toEqual([]);
});

test.each(['updatedAt', 'revision', 'title', 'messages'])(
  'an entry whose %s has another type is refused',
  async (name) => {
    await history.saveTaskHistory(entry({ id: 'thread-2' }));
    const broken = entry({ [name]: { toString: 1, valueOf: 1 } });
    await expect(history.saveTaskHistory(broken)).rejects.toMatchObject({
      code: 'INVALID_REQUEST',
      status: 400,
    });
    await history.saveTaskHistory(entry({ revision: 1 }));
    expect(await history.listTaskHistory()).toHaveLength(2);
  },
);
