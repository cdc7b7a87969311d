import { afterEach, expect, test, vi } from 'vitest';
import type { ProposalChange } from '#shared/turns/proposal.ts';
import type { ProposalsFeature } from '../../../contracts/tasks/answers/proposals.ts';
import type { PageParts } from '../../page-parts.ts';
import { followProposals } from './decided-proposals.ts';

afterEach(() => void vi.unstubAllGlobals());

/** A window with the task "mine" in a tab, while a website is on screen. */
function openPage() {
  const notifyTask = vi.fn(async () => ({ ok: true }));
  const drain = vi.fn();
  const append = vi.fn();
  const caughtUp = Promise.withResolvers<void>();
  const waiting = new Set<string>();
  const draw = vi.fn(() => [...waiting]);
  const proposals: Partial<ProposalsFeature> = {
    hear: ({ threadId, state }) =>
      void (state === 'waits' ? waiting.add(threadId) : waiting.delete(threadId)),
    load: async () => void waiting.add('earlier'),
    isWaiting: (threadId) => waiting.has(threadId),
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
  const subject = { what: 'Create list.txt', where: 'Notes' };
  vi.stubGlobal('window', {
    OrvanRenderer: { getFeature: (name: string) => ({ taskInput: questions, todos })[name] ?? proposals },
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
  followProposals({
    stores: {
      tabs: { get: (taskId: string) => (taskId === 'mine' ? {} : undefined) },
      task: { snapshot: () => ({ currentTaskId: 'mine' }) },
      workspace: { snapshot: () => ({ selectedTabDocumentKind: 'web' }) },
      browser: { snapshot: () => ({ openBrowserPageState: [] }) },
    },
    askSession: { thread: () => none, threads: { get: () => none } },
    lifetime: { add: () => {} },
    chromeSources: { provide: (sources: object) => Object.assign(joined, sources) },
    browserChrome: { renderOpenBrowserPages: draw },
    conversation: { conversationMessages: () => [] },
    conversationChanges: { catchUp: () => caughtUp.promise },
    outputs: { capture: () => ({ isAlive: () => true, append }) },
    followUps: { drain, waiting: () => ['Do not send it'] },
  } as unknown as PageParts);
  const change = { approvalToken: 'token', turnId: '', state: 'waits', note: null } as const;
  return {
    notifyTask,
    draw,
    drain,
    append,
    refuse: (approvalToken: string) =>
      joined.hear({
        ...{ approvalToken, threadId: 'mine', turnId: '', privateSession: false },
        ...{ state: 'refused', note: 'Discarded. The rest was not done either: b.txt.' },
      }),
    asking,
    end: () => joined.hear({ ...change, threadId: 'mine', privateSession: false, state: 'done' }),
    catchUp: caughtUp.resolve,
    ask: (threadId: string, privateSession = false) => joined.hear({ ...change, threadId, privateSession }),
    needsAnswer: (taskId: string) => joined.needsAnswer(taskId, ''),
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
  const { draw, needsAnswer } = openPage();
  await vi.waitFor(() => expect(draw).toHaveReturnedWith(['earlier']));
  await vi.waitFor(() => expect([needsAnswer('asked'), needsAnswer('answered')]).toEqual([true, false]));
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
