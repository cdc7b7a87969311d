import { afterEach, expect, test, vi } from 'vitest';
import type { ProposalChange } from '#shared/turns/proposal.ts';
import type { HeardProposal, ProposalsFeature } from '../../../contracts/tasks/answers/proposals.ts';
import type { PageParts } from '../../page-parts.ts';
import { followProposals, settleEndedTask } from './decided-proposals.ts';

afterEach(() => void vi.unstubAllGlobals());

/** A window with the task "mine" in a tab, while a website is on screen. */
function openPage() {
  const notifyTask = vi.fn(async () => ({ ok: true }));
  const drain = vi.fn();
  const append = vi.fn();
  const caughtUp = Promise.withResolvers<void>();
  const waiting = new Set<string>();
  const draw = vi.fn(() => [...waiting]);
  const running = new Set<string>();
  const workspaceTurns = new Map<string, unknown>();
  const shownState = vi.fn();
  const commitResult = vi.fn();
  const mine: { snapshot?: object } = {};
  const heard = new Map<string, ProposalChange>();
  const proposals: Partial<ProposalsFeature> = {
    get: (approvalToken) => heard.get(approvalToken) as HeardProposal | undefined,
    hear(change) {
      const { threadId, approvalToken, state } = change;
      heard.set(approvalToken, change);
      void (state === 'waits' ? waiting.add(threadId) : waiting.delete(threadId));
      void (state === 'runs' ? running.add(approvalToken) : running.delete(approvalToken));
    },
    load: async () => void waiting.add('earlier'),
    isWaiting: (threadId) => waiting.has(threadId),
    isRunning: () => running.size > 0,
    isRefusedHere: (approvalToken) => approvalToken === 'pressed here',
  };
  const joined = {
    hear: (_change: ProposalChange) => {},
    needsAnswer: (_taskId: string, _viewId: string) => false,
  };
  const asking = new Set<string>();
  const questions = {
    describe: (taskId: string) => (asking.has(taskId) ? {} : null),
    subscribe: () => () => {},
  };
  const todos = { refresh: async () => {} };
  const taskExecution = { taskHasPendingTurn: (taskId: string) => workspaceTurns.has(taskId) };
  const subject = { what: 'Create list.txt', where: 'Notes' };
  vi.stubGlobal('window', {
    OrvanRenderer: {
      surfaceState: () => ({ subscribe: () => () => {} }),
      getFeature: (name: string) => ({ taskInput: questions, todos, taskExecution })[name] ?? proposals,
    },
    OrvanApi: {
      json: async () => ({
        proposals: [{ approvalToken: 'token', subject }],
        tasks: [
          { id: 'asked', status: 'needs_input' },
          { id: 'answered', status: 'completed' },
        ],
      }),
    },
    orvanBrowser: {
      notifyTask,
      onProposalChanged: (hear: typeof joined.hear) => void Object.assign(joined, { hear }),
    },
  });
  const none = { threadId: '', task: null };
  const beside = new Map<string, { threadId: string; task: null }>();
  const panel = { isShown: true };
  const parts = {
    stores: {
      taskTabs: { get: (taskId: string) => (taskId === 'mine' ? mine : undefined) },
      task: { snapshot: () => ({ currentTaskId: 'mine' }), resources: { workspaceTurns } },
      scopes: { start: (taskId: string) => ({ taskId }), finish: () => true },
      workspace: { snapshot: () => ({ selectedTabDocumentKind: 'web' }) },
      browser: { snapshot: () => ({ openBrowserPageState: [] }) },
    },
    askPanel: { isShown: () => panel.isShown },
    askSession: {
      thread: () => beside.get('shown') ?? none,
      threads: { get: (viewId: string) => beside.get(viewId) ?? none, subscribe: () => () => {} },
    },
    lifetime: { add: () => {} },
    chromeSources: { provide: (sources: object) => Object.assign(joined, sources) },
    browserChrome: { renderOpenBrowserPages: draw },
    conversation: {
      conversationMessages: () => [],
      appendRespondingMessage: () => {},
      removeTransientWorkingMessage: () => {},
      placeOfReader: () => null,
    },
    conversationChanges: { catchUp: () => caughtUp.promise, expectOutcome: () => () => {} },
    outputs: { capture: () => ({ isAlive: () => true, isProjected: () => true, append }), commitResult },
    taskView: { setTaskState: shownState },
    turns: { syncWorkspaceGenerationControl: () => {} },
    followUps: { drain, waiting: () => ['Do not send it'] },
  } as unknown as PageParts;
  followProposals(parts);
  const change = { approvalToken: 'token', turnId: '', state: 'waits', note: null } as const;
  return {
    parts,
    mine,
    commitResult,
    notifyTask,
    draw,
    drain,
    append,
    refuse: (approvalToken: string) =>
      joined.hear({
        approvalToken,
        threadId: 'mine',
        turnId: '',
        privateSession: false,
        state: 'refused',
        note: 'Discarded. The rest was not done either: b.txt.',
      }),
    asking,
    workspaceTurns,
    shownState,
    tell: (approvalToken: string, state: ProposalChange['state'], threadId = 'mine') =>
      joined.hear({
        ...change,
        approvalToken,
        threadId,
        privateSession: false,
        state,
        ...(state === 'expired' && { note: 'The page is gone.' }),
      }),
    end: () => joined.hear({ ...change, threadId: 'mine', privateSession: false, state: 'done' }),
    catchUp: caughtUp.resolve,
    ask: (threadId: string, privateSession = false) => joined.hear({ ...change, threadId, privateSession }),
    needsAnswer: (taskId: string, viewId = '') => joined.needsAnswer(taskId, viewId),
    panel,
    showBeside: (viewId: string, threadId: string) => beside.set(viewId, { threadId, task: null }),
  };
}

test('somebody who looks at another tab is told what waits for their approval, but not of another window', async () => {
  const page = openPage();
  page.ask('other');
  page.ask('mine');
  await vi.waitFor(() => expect(page.notifyTask).toHaveBeenCalledOnce());
  const notice = { taskId: 'mine', approvalToken: 'token', isOnScreen: false };
  expect(page.notifyTask).toHaveBeenCalledWith(
    expect.objectContaining({ ...notice, body: 'Create list.txt · Notes' }),
  );
  expect([page.needsAnswer('mine'), page.needsAnswer('third')]).toEqual([true, false]);
  page.asking.add('third');
  expect(page.needsAnswer('third')).toBe(true);
});

test('the tabs tell what has waited since before the window was opened', async () => {
  const { draw, needsAnswer, tell } = openPage();
  await vi.waitFor(() => expect(draw).toHaveReturnedWith(['earlier']));
  await vi.waitFor(() => expect([needsAnswer('asked'), needsAnswer('answered')]).toEqual([true, false]));
  // While what was approved runs, nobody is asked.
  tell('approved', 'runs', 'asked');
  expect(needsAnswer('asked')).toBe(false);
});

test('a tab is marked for the conversation beside it, unless that is on screen beside another', () => {
  const { tell, needsAnswer, showBeside, panel } = openPage();
  showBeside('other', 'chat');
  tell('asked', 'waits', 'chat');
  expect(needsAnswer('', 'other')).toBe(true);
  showBeside('shown', 'chat');
  expect(needsAnswer('', 'other')).toBe(false);
  panel.isShown = false;
  expect(needsAnswer('', 'other')).toBe(true);
});

test('what a private task wants to do stands in no notification', async () => {
  const page = openPage();
  page.ask('mine', true);
  await vi.waitFor(() => expect(page.notifyTask).toHaveBeenCalledOnce());
  expect(page.notifyTask).toHaveBeenCalledWith(expect.not.objectContaining({ body: expect.anything() }));
});

test('what was asked while a step ran is asked once its outcome is in the conversation', async () => {
  const { end, catchUp, drain } = openPage();
  end();
  await new Promise(setImmediate);
  expect(drain).not.toHaveBeenCalled();
  catchUp();
  await vi.waitFor(() => expect(drain).toHaveBeenCalledWith('mine'));
});

test('what an earlier step leaves undone is told by the window in which it was refused', () => {
  const { refuse, append } = openPage();
  refuse('pressed elsewhere');
  expect(append).not.toHaveBeenCalled();
  refuse('pressed here');
  expect(append).toHaveBeenCalledExactlyOnceWith('assistant', expect.stringContaining('b.txt'));
});

test('a task is at work here, too, while what another window has approved runs', () => {
  const { tell, workspaceTurns, shownState } = openPage();
  tell('first', 'runs');
  tell('second', 'runs');
  tell('first', 'done');
  expect(shownState.mock.calls).toEqual([['Working', 'is-working']]);
  expect(workspaceTurns.has('mine')).toBe(true);
  tell('second', 'done');
  expect(shownState).toHaveBeenLastCalledWith('');
  expect(workspaceTurns.size).toBe(0);
  // A turn of this window shows itself, and a task that isn't open here has nothing to show.
  workspaceTurns.set('mine', 'own');
  tell('third', 'runs');
  tell('fourth', 'runs', 'other');
  tell('third', 'done');
  tell('fourth', 'done', 'other');
  expect([...workspaceTurns]).toEqual([['mine', 'own']]);
});

test('a task whose step expired while its turn was still ending offers to try again once that has ended', () => {
  const { parts, mine, workspaceTurns, commitResult, tell } = openPage();
  const execution = { action: 'browser_task', permission: { approvalToken: 'token' } };
  mine.snapshot = { result: { execution } };
  workspaceTurns.set('mine', 'ending');
  tell('token', 'expired');
  expect(commitResult).not.toHaveBeenCalled();
  workspaceTurns.clear();
  settleEndedTask(parts, 'mine');
  expect(commitResult.mock.calls).toMatchObject([
    [{}, { status: 'blocked', execution: { retryable: true } }],
  ]);
});
