/*
 * Runs whole turns through a test engine in which each test supplies the function that answers the
 * runtime's requests, and may replace some collaborators. Tests that act in the middle of a turn
 * keep its answer back in a promise, wait for the request or the first save, change the session
 * and then let the answer go. Raising sessionEpoch plays the user's leaving the view. The checks
 * then compare what was asked, said on screen, saved and stored in the tab, since these may differ
 * on purpose.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import type { PageListEntry } from '#shared/tabs/pages.ts';
import type { ApiRequestOptions, ApiResponse } from '../../../contracts/globals/api.ts';
import type { HostBridge } from '../../../contracts/globals/host.ts';
import { surfaceState } from '../../core/surface-state.ts';
import { proposals } from '../answers/approvals/proposals.ts';
import { openTestEngine } from './testing/open-test-engine.ts';

const done = (text: string) => ({ ok: true, status: 'completed', assistantMessage: text });
/**
 * Its id and address match the open page, so the phase alone decides that it is not asked about.
 */
const FORM_ANSWER = {
  id: 'p',
  url: 'https://a.example',
  loadState: { phase: 'form-answer' },
} as Partial<PageListEntry>;
const PAGE_CHANGED = /^This task’s webpage is unavailable or has changed\./;

it('tells the runtime what the task holds, and shows and keeps the answer', async () => {
  const requests: Record<string, unknown>[] = [];
  const { engine, saved, said, tabs, session } = openTestEngine((body) => {
    requests.push(body);
    return { ...done(`Answer ${requests.length}`), details: { userCode: 'AB-12' } };
  });
  const attachments = [{ filename: 'a.txt' }, { filename: 'b.txt' }] as never;
  await engine.runAgentTurn('One', { fromHome: true, attachments });
  await engine.runAgentTurn('Two');
  expect(said()).toEqual(['One\n\nAttached: a.txt · b.txt', 'Answer 1', 'Two', 'Answer 2']);
  expect(requests.map(({ entrySurface }) => entrySurface)).toEqual(['home', 'task_follow_up']);
  // The follow-up stays in the thread of the first request. By then the first turn has been saved
  // twice, as working and as completed, and the history that is sent has revision 2.
  expect(requests[1]).toMatchObject({ threadId: requests[0]?.threadId, taskHistory: { revision: 2 } });
  // An array must match in length here, so the two empty objects still demand exactly two saves
  // for the second turn.
  expect(saved).toMatchObject([
    { result: { status: 'working' } },
    { result: { status: 'completed' } },
    {},
    {},
  ]);
  // The second turn begins with what came of the first, as far as that may be kept.
  expect(JSON.stringify(saved[2])).not.toContain('AB-12');
  expect(tabs.get(session.snapshot().currentTaskId)?.snapshot?.messages).toHaveLength(4);
});

// The answer carries ok: false but no status. The last save must supply blocked, or the task would
// stay recorded as working.
it('a request that fails as a whole ends its task, though it tells no status', async () => {
  const { engine, saved } = openTestEngine(() => ({ ok: false, error: 'There is no space left.' }) as never);
  await engine.runAgentTurn('One');
  expect(saved.at(-1)).toMatchObject({ result: { ok: false, status: 'blocked' } });
});

// The last column says what is expected: a string is the address sent to the runtime, null means a
// request without an address, and a pattern means a refusal that the user reads.
it.each<[string, Partial<PageListEntry>, string | null | RegExp]>([
  ['the page as it is now', { id: 'p', url: 'https://a.example/next' }, 'https://a.example/next'],
  ['a PDF of this machine', { id: 'p', url: 'file:///home/me/Plan.PDF' }, 'file:///home/me/Plan.PDF'],
  ['no page, while the answer to a form waits to be loaded', FORM_ANSWER, null],
  ['a page of another task', { id: 'p', url: 'https://a.example', taskOwnerId: 'other' }, PAGE_CHANGED],
  ['a page of the product itself', { id: 'p', url: 'orvanta://settings' }, PAGE_CHANGED],
  ['a page that is gone', { id: 'q', url: 'https://a.example' }, PAGE_CHANGED],
])('asks about %s, or says why not', async (_name, listed, expected) => {
  const asked: unknown[] = [];
  const bridge: HostBridge = { listPages: async () => ({ ok: true, pages: [listed as PageListEntry] }) };
  const { engine, page } = openTestEngine(
    ({ activeBrowserUrl }) => {
      asked.push(activeBrowserUrl);
      return done('Read');
    },
    { bridge },
  );
  // The session still holds the address from before the page moved on. The first row therefore
  // passes only if the address comes from the list of pages.
  const open = {
    browserPanelVisible: true,
    activeBrowserViewId: 'p',
    currentBrowserUrl: 'https://a.example',
  };
  page.browserSessionState.patch(open);
  const result = await engine.runAgentTurn('What is this?', {
    activePageContext: true,
    preserveBrowser: true,
  });
  // If the runtime was asked, the first entry is the address that it got, even when that is null.
  // If it was not, asked is empty and the assistant message moves to the front, where the pattern
  // is matched against it.
  expect([...asked, result?.assistantMessage][0]).toEqual(
    expected instanceof RegExp ? expect.stringMatching(expected) : expected,
  );
});

it('keeps the answer to a task that the user has left, and lets it join the view again', async () => {
  // Does nothing until the request is made; the promise in the engine's answer function then puts
  // its own resolver here.
  let answer = (_result: object) => {};
  const { engine, session, tabs, said, page, saved } = openTestEngine(
    () => new Promise((reply) => (answer = reply)),
  );
  const turn = engine.runAgentTurn('One');
  // The first save shows that the turn has begun, so the task id read next is there.
  await vi.waitFor(() => expect(saved).toHaveLength(1));
  const taskId = session.snapshot().currentTaskId ?? '';
  expect(engine.shouldPreserveRunningTask()).toBe(true);
  await new Promise(requestAnimationFrame);
  // Only the epoch changes while the task id stays, which is enough for the late answer to count
  // as one for a view that was left.
  session.patch({ sessionEpoch: session.snapshot().sessionEpoch + 1 });
  answer(done('Late'));
  await turn;
  // The view keeps the empty place of the answer, while the stored messages of the tab receive the
  // text. Nothing is restored on screen, because the user has not come back.
  expect(said()).toEqual(['One', '']);
  expect(tabs.get(taskId)?.snapshot?.messages?.map(({ text }) => text)).toEqual(['One', 'Late']);
  expect(page.history.restoreTaskHistory).not.toHaveBeenCalled();
});

// The number is how many saves the turn may make. A private task makes none, yet its answer must
// be shown and its automation continued just like those of a saved one.
it.each([
  ['saved', false, 2],
  ['private', true, 0],
])(
  'shows a %s task its answer, and asks for what its automation needs, when the user has come back before',
  async (_, isPrivate, saves) => {
    const { promise, resolve: answer } = Promise.withResolvers<object>();
    const ask = vi.fn(() => promise);
    const continueWorkflowRun = vi.fn();
    const taskPrivacy = { isCurrent: () => isPrivate, setCurrent: () => isPrivate };
    const { engine, session, page, saved, tabs } = openTestEngine(ask, {
      continueWorkflowRun,
      taskPrivacy,
    } as never);
    const turn = engine.runAgentTurn('One', { privateSession: isPrivate });
    await vi.waitFor(() => expect(ask).toHaveBeenCalled());
    await new Promise(requestAnimationFrame);
    session.patch({ sessionEpoch: session.snapshot().sessionEpoch + 1 });
    // The epoch is new, but the browser address is that of the task's own document: the user left
    // and came back before the answer. Unlike in the test before, the view must therefore be
    // restored once.
    const currentBrowserUrl = tabs.documentUrl(session.snapshot().currentTaskId ?? '');
    page.browserSessionState.patch({ currentBrowserUrl });
    answer(done('Late'));
    await turn;
    expect(page.history.restoreTaskHistory).toHaveBeenCalledOnce();
    expect(continueWorkflowRun).toHaveBeenCalledOnce();
    expect(saved).toHaveLength(saves);
  },
);

// A turn that starts unseen goes through the document turn and not through the steps on screen, so
// continuing the automation has to be checked on that way too.
it('asks for that also in a task that began in a tab behind the one on screen', async () => {
  const continueWorkflowRun = vi.fn();
  const { engine } = openTestEngine(() => done('One more thing'), {
    continueWorkflowRun,
    taskLifecycle: {
      captureTaskOutput: () => ({ isProjected: () => true }),
      clearTaskInteractions: () => undefined,
      taskPresentationContract: () => undefined,
      drainQueuedFollowUps: () => false,
    },
    browserNavigationActions: { renderOpenBrowserPages: () => undefined, selectedTaskStays: () => true },
  } as never);
  await engine.runAgentTurn('One', { startsUnseen: true });
  expect(continueWorkflowRun).toHaveBeenCalledOnce();
});

it('leaves the user the tab that they have chosen since Enter, also while that is still coming', async () => {
  const { engine, page, session, saved } = openTestEngine(() => done('Found'));
  // The tab is chosen during the lookup of a matching automation and is still only pending. The
  // task must not take its place on screen, but it still runs and makes both of its saves.
  page.recording.recordedWorkflowLaunchMatch = async () => {
    page.workspaceState.setPendingTab('letter');
    return null;
  };
  await engine.runAgentTurn('One', { fromHome: true });
  expect(session.snapshot().currentTaskId).toBeFalsy();
  expect(saved).toHaveLength(2);
});

it('keeps an answer that the user turned away from while its page was opened', async () => {
  const execution = { ok: true, action: 'sandboxed_browser_steps', url: 'https://a.example' };
  const { engine, session, tabs, saved, page } = openTestEngine(() => ({ ...done('Found'), execution }), {
    todos: {
      openTasksPage: async () => undefined,
      taskBegan: async () => undefined,
      // The to-do list fails when it is told of the end, and the turn must still come out as
      // completed.
      taskEnded: async () => Promise.reject(new Error('No list')),
    },
  });
  // Opening the page succeeds, but the epoch moves on meanwhile. The answer already exists by
  // then, so it must reach both the tab and the last save, with the same messages in each.
  const leave = async () => {
    session.patch({ sessionEpoch: session.snapshot().sessionEpoch + 1 });
    return true;
  };
  vi.mocked(page.browserNavigationActions.openInAppBrowser).mockImplementation(leave);
  expect(await engine.runAgentTurn('One', { todoId: 'todo' })).toMatchObject({ status: 'completed' });
  const { messages } = tabs.get(session.snapshot().currentTaskId)?.snapshot ?? {};
  expect(messages?.map(({ text }) => text)).toEqual(['One', 'Found']);
  expect(saved.at(-1)).toMatchObject({ messages, result: { status: 'completed' } });
});

// The match sends the turn to the recorded workflow, so the runtime's answer goes unused. The
// to-do's id must be among the options that the workflow gets.
it('tells an automation that a to-do names which one it works on', async () => {
  const runRecordedWorkflow = vi.fn(async () => done('Ordered'));
  const recording = { recordedWorkflowLaunchMatch: async () => ({ id: 'tulips' }), runRecordedWorkflow };
  const { engine } = openTestEngine(() => done('Never asked'), { recording } as never);
  await engine.runAgentTurn('Order tulips', { todoId: 'todo' });
  expect(runRecordedWorkflow).toHaveBeenCalledWith(
    { id: 'tulips' },
    expect.objectContaining({ todoId: 'todo' }),
  );
});

it('hands a turn that it can no longer follow to the runtime, and stops one of its own', async () => {
  // Rejects with the signal's own reason and never resolves, so the abort alone ends the wait.
  const untilAborted = (signal: AbortSignal) =>
    new Promise<never>((_resolve, reject) => {
      signal.addEventListener('abort', () => reject(signal.reason));
    });
  const started = vi.fn();
  const { engine, session, page } = openTestEngine((_body, { signal }) => {
    started();
    return untilAborted(signal as AbortSignal);
  });
  const left = engine.runAgentTurn('One');
  await vi.waitFor(() => expect(started).toHaveBeenCalled());
  // The same abort ends in two ways. A turn that the runtime works on stays working and is resumed
  // through the service; one with an execute of its own is reported as cancelled at the user's
  // request.
  page.taskExecutionScopes.abort(session.snapshot().currentTaskId);
  expect(await left).toMatchObject({ status: 'working' });
  expect(page.streaming.resumeServiceExecution).toHaveBeenCalledOnce();

  const execute = vi.fn(untilAborted);
  const stopped = engine.runAgentTurn('Two', { execute });
  await vi.waitFor(() => expect(execute).toHaveBeenCalled());
  page.taskExecutionScopes.abort(session.snapshot().currentTaskId);
  const message = 'Response stopped at your request.';
  expect(await stopped).toMatchObject({
    assistantMessage: message,
    execution: { reason: 'request_cancelled' },
  });
  // Still one call, the one from the first turn: stopping a turn of its own must not resume
  // anything at the runtime.
  expect(page.streaming.resumeServiceExecution).toHaveBeenCalledOnce();
});

it('stops what was approved while a question is answered together with the answer', async () => {
  const cancelled: unknown[] = [];
  // Answers every request with success and notes the turn id of those whose path ends in /cancel.
  async function apiRequest(path: string, { body }: ApiRequestOptions = {}) {
    if (path.endsWith('/cancel')) cancelled.push(JSON.parse(String(body)).turnId);
    return { ok: true, status: 200, json: async () => ({ ok: true }) } as ApiResponse;
  }
  const { engine, session } = openTestEngine(() => null, { apiRequest } as object);
  const execute = vi.fn(
    (signal: AbortSignal) => new Promise<never>((_, reject) => (signal.onabort = reject)),
  );
  const answer = engine.runAgentTurn('One', { execute });
  await vi.waitFor(() => expect(execute).toHaveBeenCalled());
  const taskId = session.snapshot().currentTaskId ?? '';
  const step = { turnId: 'asked', privateSession: false, state: 'runs', note: null } as const;
  const asked = { ...step, approvalToken: 'a', threadId: taskId };
  proposals.hear(asked);
  // The proposals are shared by the whole module, so a step left running here would still count as
  // running in later tests.
  onTestFinished(() => proposals.hear({ ...asked, state: 'done' }));
  // A second running step, in another thread, shows that stopping reaches only the steps of the
  // task at hand.
  proposals.hear({ ...step, approvalToken: 'b', threadId: 'other', turnId: 'elsewhere' });
  const stopRun = vi.fn();
  // The run is registered under the task's id, and stopping the task must call its stop function
  // as well.
  session.resources.automationRuns.set(stopRun, taskId);
  expect(engine.stopWorkspaceGeneration()).toBe(true);
  await answer;
  expect(cancelled).toContain('asked');
  expect(cancelled).not.toContain('elsewhere');
  expect(stopRun).toHaveBeenCalledOnce();
});

it('offers to stop a step of the task that was approved in another window', async () => {
  const { engine, session } = openTestEngine(() => done('Review it.'));
  await engine.runAgentTurn('One');
  const offer = () => surfaceState('taskComposer').get('followup-send')['aria-label'];
  const threadId = session.snapshot().currentTaskId ?? '';
  const step = { approvalToken: 'c', threadId, turnId: 'asked', privateSession: false, note: null };
  // The turn itself is over, so only the step can change the label. While it runs the button
  // offers to stop; once the same token is heard as done it offers to send again.
  const offered = (['runs', 'done'] as const).map((state) => {
    proposals.hear({ ...step, state });
    engine.syncWorkspaceGenerationControl();
    return offer();
  });
  expect(offered).toEqual(['Stop generating', 'Send follow-up']);
});

it('a follow-up that is stopped has not done what the answer before it did', async () => {
  // The first answer leaves a trace of a finished action in the execution. If the stopped
  // follow-up inherited it, the follow-up would seem to have done that action itself.
  const browserActionTrace = [{ tool: 'browser_click', description: 'Add the Oslo lamp' }];
  const { engine, saved } = openTestEngine(() => ({
    ...done('Added.'),
    execution: { ok: true, browserActionTrace },
  }));
  await engine.runAgentTurn('One');
  const execute = vi.fn(
    (signal: AbortSignal) => new Promise<never>((_, reject) => (signal.onabort = reject)),
  );
  const turn = engine.runAgentTurn('Two', { execute });
  await vi.waitFor(() => expect(execute).toHaveBeenCalled());
  engine.stopWorkspaceGeneration();
  // Searching the serialized result finds the trace at whatever depth it might sit, both in what
  // is returned and in what was saved last.
  expect(JSON.stringify(await turn)).not.toContain('Oslo');
  expect(JSON.stringify(saved.at(-1)?.result)).not.toContain('Oslo');
});

it('tells of a step that may have been done before its turn was stopped', async () => {
  const { engine } = openTestEngine(() => null);
  const execution = { ok: false, action: 'composed_workflow', outcomeUnknown: true } as const;
  const uncertain = { ok: false, status: 'blocked', assistantMessage: 'It may have been sent.', execution };
  // On abort this executor resolves with a result instead of rejecting. That result says that the
  // outcome is unknown, so it must reach the user in place of the usual message about a stopped
  // response.
  const execute = vi.fn(
    (signal: AbortSignal) =>
      new Promise<never>((resolve) => (signal.onabort = () => resolve(uncertain as never))),
  );
  const turn = engine.runAgentTurn('One', { execute });
  await vi.waitFor(() => expect(execute).toHaveBeenCalled());
  engine.stopWorkspaceGeneration();
  expect(await turn).toMatchObject({ status: 'blocked', assistantMessage: 'It may have been sent.' });
});

it('keeps what was written of an answer that is stopped in another window', async () => {
  const { engine, session, tabs } = openTestEngine(() => {
    // Writes part of an answer into the tab before the request comes back as cancelled, though
    // nothing was aborted in this window. The text is kept, followed by a blank line and the note
    // that the response was stopped.
    tabs.updateSnapshot(session.snapshot().currentTaskId ?? '', (stored) => ({
      ...stored,
      streamingText: 'Half',
    }));
    return { ok: false, status: 'blocked', reason: 'request_cancelled', error: 'The request was cancelled.' };
  });
  expect(await engine.runAgentTurn('One')).toMatchObject({
    assistantMessage: 'Half\n\n_Response stopped at your request._',
    execution: { reason: 'request_cancelled' },
  });
});

it('tells the runtime that it still works on a turn of its own', async () => {
  // Only intervals are faked. Promises, timeouts and animation frames keep running as usual, so
  // the turn can still finish by itself.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  const { engine, session, page } = openTestEngine(() => null);
  const request = vi.spyOn(page, 'apiRequest');
  const told = () => request.mock.calls.filter(([path]) => path.endsWith('/hold'));
  await engine.runAgentTurn('One', {
    execute: async () => {
      vi.advanceTimersByTime(9000);
      return done('Found');
    },
  });
  // The clock runs 9000 ms during the turn and as long again after it, and two calls are allowed
  // for both together. The hold is released when the turn ends, so this second stretch should add
  // none.
  vi.advanceTimersByTime(9000);
  const { currentTaskId } = session.snapshot();
  expect(told().map(([path]) => path)).toEqual(Array(2).fill(`/api/agent-executions/${currentTaskId}/hold`));
});

it('leaves the settings of an agent in sight while it thinks about a change to them', async () => {
  const execution = { ok: true, presentation: 'conversation', agentBrief: { presentation: 'settings' } };
  const { engine, page } = openTestEngine(() => ({ ...done('Changed'), execution }));
  const clearTaskInteractions = vi.fn();
  // The method is replaced after the engine was built, so the turn must look it up on the
  // lifecycle object at the time of the call.
  Reflect.set(page.taskLifecycle, 'clearTaskInteractions', clearTaskInteractions);
  await engine.runAgentTurn('One');
  await engine.runAgentTurn('Two');
  // The first turn left settings as the presentation of the agent's brief. The second must pass
  // the flag when it clears the view, before its own answer is known.
  expect(clearTaskInteractions.mock.lastCall).toMatchObject([{ preserveAgentPreferences: true }]);
});

// Opening the page comes after the answer and is secondary to it, so a rejection there leaves the
// status completed.
it('keeps a good answer whose page fails to open', async () => {
  const openInAppBrowser = vi.fn().mockRejectedValue(new Error('No view'));
  const navigation = { closeInAppBrowser: async () => undefined, openInAppBrowser } as never;
  const execution = { ok: true, action: 'sandboxed_browser_steps', url: 'https://a.example' };
  const { engine } = openTestEngine(() => ({ ...done('Found'), execution }), {
    browserNavigationActions: navigation,
  });
  expect(await engine.runAgentTurn('One')).toMatchObject({ status: 'completed' });
  expect(openInAppBrowser).toHaveBeenCalledOnce();
});

it('says so when an answer came and could not be shown, and goes on', async () => {
  const resolveAskBillingResult = vi.fn().mockRejectedValue(new Error('No view'));
  const { engine, said, status, drained } = openTestEngine(() => done('Found'), {
    billing: { resolveAskBillingResult } as never,
  });
  const result = await engine.runAgentTurn('One');
  // Here the failure strikes while the answer is being prepared for the view, so the turn ends as
  // blocked. The error's own text goes into the plan step, and the user reads a sentence that says
  // the response did arrive.
  expect(result).toMatchObject({ status: 'blocked', planSteps: [{ detail: 'No view' }] });
  expect(said().at(-1)).toMatch(/^The response arrived, but/);
  expect(status.textContent).toBe('Response interrupted — retry the task');
  // Gives pending promise callbacks a chance to run before checking that the queued follow-ups
  // were drained once, despite the failure.
  await Promise.resolve();
  expect(drained).toHaveBeenCalledOnce();
});

it('never writes a private task down', async () => {
  const { engine, saved } = openTestEngine(() => done('Secret'), {
    taskPrivacy: { isCurrent: () => true, setCurrent: () => true } as never,
  });
  await engine.runAgentTurn('One', { privateSession: true });
  // This turn does not say that it is private. That has to come from the task it continues, or the
  // follow-up would be saved.
  await engine.runAgentTurn('Two');
  expect(saved).toEqual([]);
});

it('lets only the newest launch make a task', async () => {
  const { engine, session, said } = openTestEngine(() => done('Answer'));
  const first = engine.startNewTask('First');
  // Starts before the first launch has been awaited and takes over the lease. The first then finds
  // its own out of date and ends with null, without a message on screen.
  const second = engine.startNewTask('Second');
  expect(await first).toBeNull();
  expect(await second).toMatchObject({ status: 'completed' });
  expect(said()).toEqual(['Second', 'Answer']);
  // Neither launch may leave a lease behind once both have ended.
  expect(session.snapshot().preTaskLaunchLease).toBeNull();
});

it.each(['the match of an automation', 'the page that closes'])(
  'begins a task beside the private one that the user opens during %s',
  async (wait) => {
    const asked: Record<string, unknown>[] = [];
    const answer = (body: Record<string, unknown>) => {
      asked.push(body);
      return done('Public answer');
    };
    const { engine, session, page, tabs, said, shown, saved } = openTestEngine(answer);
    // Plays the user's opening a private task during a wait: another task id, a new epoch and a
    // message already on screen. Returning null also means that no automation matched.
    const openPrivateTask = async () => {
      session.patch({ currentTaskId: 'private', sessionEpoch: session.snapshot().sessionEpoch + 1 });
      shown.push({ id: 'm', role: 'user', text: 'Private question' } as never);
      return null;
    };
    if (wait.startsWith('the match'))
      Reflect.set(page.recording, 'recordedWorkflowLaunchMatch', openPrivateTask);
    else Reflect.set(page.browserNavigationActions, 'closeInAppBrowser', openPrivateTask);

    expect(await engine.runAgentTurn('Public question', { fromHome: true })).toMatchObject(
      done('Public answer'),
    );
    // The request holds the public question alone and still counts as coming from home, although
    // the task has moved to a tab of its own.
    expect(asked).toMatchObject([{ messages: [{ text: 'Public question' }], entrySurface: 'home' }]);
    expect(JSON.stringify([asked, saved])).not.toContain('Private');
    // The screen stays with the private task. The public question and its answer are found only in
    // the tab of the thread that was asked about.
    expect([session.snapshot().currentTaskId, said()]).toEqual(['private', ['Private question']]);
    const begun = tabs.get(String(asked[0]?.threadId));
    expect(begun?.snapshot?.messages?.map(({ text }) => text)).toEqual(['Public question', 'Public answer']);
  },
);

it.each(['the match of an automation', 'the page that closes', 'the task before it that closes'])(
  'leaves the person in the tab that they open during %s',
  async (wait) => {
    const { engine, session, page, tabs } = openTestEngine(() => done('Answer'));
    const openTab = async () => {
      // Neither the task nor the epoch changes here. The new active view alone must tell the
      // engine that the person has moved on.
      page.browserSessionState.patch({ activeBrowserViewId: 'new' });
      return null;
    };
    if (wait.startsWith('the match')) Reflect.set(page.recording, 'recordedWorkflowLaunchMatch', openTab);
    else Reflect.set(page.browserNavigationActions, 'closeInAppBrowser', openTab);

    // The third row starts through startNewTask, so that the page closes as part of leaving the
    // task before. It shares the closing hook with the second row.
    const begin = wait.startsWith('the task') ? engine.startNewTask : engine.runAgentTurn;
    expect(await begin('One')).toMatchObject(done('Answer'));
    expect(session.snapshot().currentTaskId).toBeNull();
    expect(tabs.pages()).toHaveLength(1);
  },
);

const ownAgent = { personalAgentId: 'user-agent-1', personalAgentRevision: 2 };
const launched = { launchedId: 'orvanta.films' };

it.each([
  ['on screen', ownAgent],
  ['in a tab', ownAgent],
  ['on screen', launched],
  ['in a tab', launched],
])('a task %s stays with its agent after a failure', async (place, agent) => {
  const asked: Record<string, unknown>[] = [];
  const { engine, session } = openTestEngine((body) => {
    asked.push(body);
    return { ok: false, error: 'Please try again.' };
  });
  await engine.runAgentTurn('Hello', agent);
  // With an id the later turns run as document turns; with undefined they continue the task on
  // screen. Both must remember the agent although each answer fails.
  const taskId = place === 'in a tab' ? (session.snapshot().currentTaskId ?? '') : undefined;
  await engine.runAgentTurn('Again', { taskId });
  await engine.runAgentTurn('And again', { taskId });
  const launched = { launchedId: 'default.brief' };
  await engine.runAgentTurn('Brief me', { taskId, ...launched });
  // The second and third requests carry the agent without being given it. The fourth adds a
  // launchedId: a personal agent keeps its id and revision beside it, while an agent that was
  // itself launched has its old launchedId replaced.
  expect(asked).toMatchObject([agent, agent, agent, { ...agent, ...launched }]);
});

it('lets a personal agent speak first without asking the runtime', async () => {
  const answer = vi.fn();
  const { engine, said, session } = openTestEngine(answer);
  // The message is empty and the first words come from the options, so there is nothing to ask the
  // runtime. The task is left waiting for the user, as needsUserInput shows.
  await engine.startNewTask('Scout', '', {
    personalAgentId: 'user-agent-1',
    initialAssistantMessage: 'Where to?',
    pendingExecution: { presentation: 'conversation', agentName: 'Scout' },
  });
  expect(said()).toEqual(['Where to?']);
  expect(session.snapshot().currentExecution).toMatchObject({ agentName: 'Scout', needsUserInput: true });
  expect(answer).not.toHaveBeenCalled();
});

it('no longer asks for a sign-in while the task goes on after it', async () => {
  const asked: unknown[] = [];
  const { engine } = openTestEngine(() => {
    // Notes the placeholder at the moment of each request. After the first turn it asks for a
    // sign-in; by the second request it must again read as it did at the first.
    asked.push(surfaceState('taskComposer').get('command').placeholder);
    return { ok: true, status: 'needs_input', execution: { needsLogin: true, loginService: 'Gmail' } };
  });
  await engine.runAgentTurn('Read my mail');
  const { placeholder } = surfaceState('taskComposer').get('command');
  await engine.runAgentTurn('Read my mail', { continuation: 'login_complete' });
  expect([placeholder, asked[1]]).toEqual([expect.stringMatching(/sign|authorize/i), asked[0]]);
});

it.each([
  ['a saved task', false, []],
  ['a private task', true, ['/api/reset-session']],
])('leaving %s has the runtime forget what it waits for: %s', async (_, isPrivate, expected) => {
  const asked: string[] = [];
  const apiRequest = async (path: string) => {
    asked.push(path);
    return { ok: true, status: 200, json: async () => done('Shall I?') };
  };
  const taskPrivacy = { isCurrent: () => isPrivate, setCurrent: () => isPrivate, setDraft: () => false };
  const { engine } = openTestEngine(() => done('Shall I?'), { apiRequest, taskPrivacy } as never);
  await engine.runAgentTurn('One');
  // Drops the requests made during the turn, so that only those of the reset are compared.
  asked.length = 0;
  await engine.resetSession();
  expect(asked).toEqual(expected);
});
