import { afterEach, expect, it, vi } from 'vitest';
import type { AgentExecutionSnapshot } from '#shared/turns/running.ts';
import type { ApiResponse } from '../../../../contracts/globals/api.ts';
import type { TaskTabSnapshot } from '../../../../contracts/globals/task-tabs.ts';
import type {
  ConversationMessage,
  MessageAction,
} from '../../../../contracts/tasks/conversation/conversation.ts';
import type { TaskRestorePage } from '../../../../contracts/tasks/conversation/task-history-restore.ts';
import { AT_END } from '../../../../page/utilities/conversation-place.ts';
import { registerFeature } from '../../../core/registry.ts';
import { proposals } from '../../answers/approvals/proposals.ts';
import { openTestEngine } from '../../engine/testing/open-test-engine.ts';
import { createTaskHistoryRestore } from './create-task-history-restore.ts';

type Saved = Omit<TaskTabSnapshot, 'result'> & { readonly result?: object };

const question = { role: 'user', text: 'Send it' } as const;
const working: Saved = { messages: [question], result: { status: 'working' }, lastTurnId: 'turn' };
const GO_ON = { label: 'Go on', command: 'Send it', continuation: 'login_complete' };
const INTERRUPTED = 'This task was interrupted before it finished. Try it again to continue.';

afterEach(() => void vi.unstubAllGlobals());

/** A page that restores the given tasks, and what its runtime knows of their last turn. */
function openRestore(tasks: Record<string, Saved>, execution: Partial<AgentExecutionSnapshot> | null = null) {
  const test = openTestEngine(() => null);
  const { page: engine, shown, saved } = test;
  let built = 0;
  const activePage = { id: 'page', url: '', opens: true, reuses: true, closing: Promise.resolve() };
  const host = { claimed: Promise.resolve() };
  const taskTitle = document.createElement('input');
  const showPageChat = vi.fn();
  const showEnd = vi.fn();
  /** Its end is in view. */
  const scroller = { clientHeight: 500, scrollHeight: 500, scrollTop: 0, scrollTo: vi.fn() };
  const placeOfReader = vi.fn((): (() => void) | null => null);
  const offered = vi.fn((): MessageAction[] => []);
  const openLogin = vi.fn();
  const jobSearch = {
    request: vi.fn(async () => ({ execution: { jobSearchState: { stage: 'preferences' } } })),
  };
  const page = {
    stores: {
      task: test.session,
      browser: engine.browserSessionState,
      workspace: engine.workspaceState,
      taskTabs: test.tabs,
      scopes: engine.taskExecutionScopes,
      privacy: engine.taskPrivacy,
      view: { ...engine.view, taskTitle },
    },
    conversation: {
      ...engine.conversation,
      settleCompletedConversationViewport: showEnd,
      placeOfReader,
      buildConversationMessage: (role: string, text: string, actions: readonly MessageAction[] = []) => ({
        id: `message-${++built}`,
        role,
        text,
        ...(actions.length > 0 && { actions }),
      }),
      setConversationMessages: (messages: ConversationMessage[]) =>
        shown.splice(0, shown.length, ...messages),
    },
    taskView: new Proxy(engine.taskView, {
      get: (view, name) => (name === 'taskViewportScroller' ? () => scroller : Reflect.get(view, name)),
    }),
    taskLifecycle: engine.taskLifecycle,
    history: engine.history,
    recentTasks: { displayTaskTitle: () => 'Title', displayTaskCommand: () => question.text },
    streaming: { ...engine.streaming, getServiceExecution: async () => execution },
    resultFormat: {
      ...engine.resultFormat,
      normalizeUserFacingResult: (result: object) => result,
      isTypedActionRetryResult: () => false,
      answerActionsForExecution: offered,
      formatMovieResponseForDisplay: (_execution: unknown, text: string) => text,
    },
    browser: {
      closeInAppBrowser: () => activePage.closing,
      renderOpenBrowserPages: () => undefined,
      async openShortcutUrl(url: string, { reuseExisting = true } = {}) {
        activePage.url = url;
        activePage.reuses = reuseExisting;
        engine.browserSessionState.patch({ activeBrowserViewId: activePage.id });
        // Whoever lays the window out anew notes where the conversation stands.
        for (const tab of test.tabs.pages()) tab.viewportScrollTop = 0;
        return activePage.opens;
      },
      async openInAppBrowser(url: string) {
        activePage.url = url;
      },
      async openWorkflowTeachingBrowser({ preserveCurrentPage = false }) {
        if (!preserveCurrentPage) activePage.url = 'about:blank';
      },
    },
    assistant: { pageOfChat: () => undefined, showPageChat },
    overlays: engine.overlays,
    taskWorkflowRecovery: {
      restorePendingWorkflowApproval: () => undefined,
      restoreJiraWorkflowRun: () => undefined,
    },
    jobSearch,
    turns: {
      renderResult: () => undefined,
      syncWorkspaceGenerationControl: () => undefined,
      openLoginForExecution: openLogin,
    },
  } as unknown as TaskRestorePage;

  const answers = new Map<string, Promise<void>>();
  const { restoreTaskHistorySnapshot } = createTaskHistoryRestore(page, {
    async request(path) {
      const id = path.split('/').at(-1) ?? '';
      await answers.get(id);
      const task = tasks[id] && { id, ...tasks[id] };
      return {
        ok: Boolean(task),
        status: task ? 200 : 404,
        json: async () => ({ ok: true, task }),
      } as ApiResponse;
    },
    host: { claimTaskSession: () => host.claimed } as never,
    presentation: {
      effectivePresentationContract: ({ contract }) => contract ?? {},
      applyPresentationContract: (given) => given ?? {},
    },
    selectLastWorkspaceTask: () => undefined,
  });
  function restore(taskId: string): Promise<boolean> {
    const taskRestoreEpoch = test.session.snapshot().taskRestoreEpoch + 1;
    test.session.patch({ taskRestoreEpoch });
    return restoreTaskHistorySnapshot(taskId, { taskTab: true }, taskRestoreEpoch);
  }
  return {
    ...test,
    restore,
    answers,
    saved,
    activePage,
    host,
    taskTitle,
    showPageChat,
    showEnd,
    scroller,
    placeOfReader,
    jobSearch,
    offered,
    openLogin,
    streaming: page.streaming,
  };
}

it.each<[string, Partial<AgentExecutionSnapshot> | null, string]>([
  ['that nobody works on any more is interrupted', null, INTERRUPTED],
  [
    'that ended without being saved has its result',
    { state: 'terminal', historyPersisted: false, result: { status: 'completed', assistantMessage: 'Sent' } },
    'Sent',
  ],
])('a task %s, and stays so', async (_what, execution, answer) => {
  const { restore, said, saved } = openRestore({ a: working }, execution);
  await restore('a');
  await restore('a');
  expect(said()).toEqual(['Send it', answer]);
  expect(saved).toMatchObject([{ id: 'a', messages: [question, { text: answer }] }]);
});

it('an answer that was being written when the application ended stays as far as it came, and can be asked for again', async () => {
  const draft = { turnId: 'turn', text: 'Volcanoes are' };
  const { restore, said, saved } = openRestore({ a: { ...working, draft } });
  await restore('a');
  expect(said()).toEqual([
    'Send it',
    expect.stringMatching(/^Volcanoes are\n.*interrupted before it finished/s),
  ]);
  expect(saved).toMatchObject([{ result: { execution: { retryable: true, executableCommand: 'Send it' } } }]);

  const ofTurnBefore = openRestore({ a: { ...working, draft: { ...draft, turnId: 'before' } } });
  await ofTurnBefore.restore('a');
  expect(ofTurnBefore.said()).toEqual(['Send it', INTERRUPTED]);
  expect(ofTurnBefore.saved).toMatchObject([{ result: { execution: { retryable: true } } }]);
});

it.each([
  ['an answer', { action: 'direct_answer', ok: true }, true],
  ['a file that was made', { action: 'create_workspace_file', ok: true }, true],
  ['a step that may have been taken', { action: 'send_email', ok: false, outcomeUnknown: true }, true],
  ['what goes on as it was approved', { ok: false, waitsAsApproved: true, nextActions: [GO_ON] }, true],
  ['a question for leave', { action: 'create_workspace_file', ok: false, needsUserInput: true }, false],
  ['a card', { action: 'send_email', ok: false, needsUserInput: true, reason: 'permission_required' }, true],
  ['a sign-in', { action: 'send_email', ok: false, needsUserInput: true, needsLogin: true }, true],
])(
  'a follow-up to %s that was interrupted can be asked for again unless it may have been the go-ahead',
  async (_what, execution, isRepeatable) => {
    const messages = [
      question,
      { role: 'assistant', text: 'Sent' },
      { role: 'user', text: 'And to Ada?' },
    ] as const;
    const result = { status: 'working', execution };
    const { restore, saved } = openRestore({ a: { ...working, messages: [...messages], result } });
    await restore('a');
    const again = isRepeatable ? { retryable: true, executableCommand: 'And to Ada?' } : {};
    expect(saved).toMatchObject([{ result: { execution: { ...again, ok: false } } }]);
    expect(JSON.stringify(saved).includes('retryable')).toBe(isRepeatable);
    expect(JSON.stringify(saved)).not.toMatch(/outcomeUnknown|waitsAsApproved|login_complete|needsLogin/);
  },
);

it('a step that had begun when the application ended is not offered again', async () => {
  const result = { status: 'working', execution: { action: 'send_email' } };
  const { restore, saved } = openRestore({ a: { ...working, result } });
  await restore('a');
  expect(saved).toMatchObject([{ result: { execution: { ...result.execution, state: 'interrupted' } } }]);
  expect(JSON.stringify(saved)).not.toContain('retryable');
});

it('a task that had begun to change something is not offered again', async () => {
  const deed = { turnId: 'turn', subject: { what: 'Press “Add to cart”', where: 'a.example', toWhom: [] } };
  const { restore, said, saved } = openRestore({ a: { ...working, deeds: [deed] } });
  await restore('a');
  expect(said().at(-1)).toContain('Part of it may be done already');
  expect(saved).toMatchObject([{ result: { execution: { retryable: false } } }]);
  expect(JSON.stringify(saved)).not.toContain('executableCommand');
});

it('what is tried again is the message that failed, and not the first one', async () => {
  const second = 'Order tulips';
  const asked = `${second}\n\nAttached: list.txt`;
  const messages = [question, { role: 'assistant', text: 'Sent' }, { role: 'user', text: asked }] as const;
  const result = { status: 'blocked', assistantMessage: 'Sold out', execution: { ok: false } };
  const { restore, session, offered } = openRestore({ a: { ...working, messages: [...messages], result } });
  await restore('a');
  expect(session.snapshot()).toMatchObject({
    currentTaskCommand: second,
    currentTaskInitialCommand: question.text,
  });
  expect(offered).toHaveBeenLastCalledWith(expect.objectContaining({ executableCommand: second }));
});

it.each<[string, object, string, number]>([
  [
    'before its first answer begins again',
    { initializing: true, stage: 'searching' },
    'Your saved preferences are ready',
    1,
  ],
  ['later can be started again', { stage: 'searching', inputs: { roles: ['Pilot'] } }, INTERRUPTED, 0],
])('a job search that was interrupted %s', async (_when, jobSearchState, answer, requests) => {
  const left = { status: 'working', execution: { jobSearchState } };
  const presentation = { action: 'job_search_chat' };
  const { restore, said, saved, jobSearch } = openRestore({ a: { ...working, presentation, result: left } });
  await restore('a');
  expect(said()).toEqual(['Send it', expect.stringContaining(answer)]);
  expect(saved).toMatchObject([{ result: { execution: { jobSearchState: { stage: 'review' } } } }]);
  expect(jobSearch.request).toHaveBeenCalledTimes(requests);
});

it('a job search that ran by itself goes on as a conversation with its agent, and keeps what it found', async () => {
  const execution = { action: 'job_search', ok: false };
  const result = { ok: false, status: 'failed', assistantMessage: 'No list', execution };
  const messages = [{ role: 'assistant', text: 'No list' }] as const;
  const { restore, said, jobSearch } = openRestore({ a: { messages: [...messages], result } });
  await restore('a');
  expect(said()).toEqual(['Send it', 'No list']);
  expect(jobSearch.request).toHaveBeenCalledOnce();
});

it('leaves an agent in its panel when its task is shown again, and removes it for another task', async () => {
  const clear = vi.fn();
  registerFeature('agentPreferences', { clear, setStatus() {}, render() {} } as never);
  for (const execution of [{ agentBrief: {} }, { jobSearchState: { stage: 'results' } }]) {
    clear.mockClear();
    const result = { status: 'completed', execution };
    const { restore } = openRestore({ agent: { ...working, result }, other: working });
    await restore('agent');
    await restore('agent');
    expect(clear).not.toHaveBeenCalled();
    await restore('other');
    expect(clear).toHaveBeenCalled();
  }
});

it('leaves the messages that are on screen where they are, with what was opened in them', async () => {
  const task: Saved = {
    messages: [question, { role: 'assistant', text: 'Sent' }, question, { role: 'assistant', text: 'Sent' }],
    result: { status: 'completed' },
  };
  const { restore, shown } = openRestore({ a: task, b: task });
  const ids = () => shown.map(({ id }) => id);
  await restore('a');
  const before = ids();
  await restore('a');
  expect(ids()).toEqual(before);
  await restore('b');
  expect(ids()).not.toEqual(before);
});

it('goes on following a turn that still runs', async () => {
  const { restore, shown, saved, streaming } = openRestore({ a: working }, { state: 'running' });
  await restore('a');
  expect(shown.at(-1)).toMatchObject({ transient: true });
  expect(saved).toEqual([]);
  expect(streaming.resumeServiceExecution).toHaveBeenCalledOnce();
});

it('a window that still holds the turn before does not give its answer to the next question', async () => {
  const messages = [question, { role: 'assistant', text: 'Sent' }, { role: 'user', text: 'And to Ada?' }];
  const next = { ...working, lastTurnId: 'next', messages } as typeof working;
  const { restore, said, saved, tabs, streaming } = openRestore({ a: next });
  streaming.getServiceExecution = async (_taskId, turnId) => {
    if (turnId === 'next') return { state: 'running' } as AgentExecutionSnapshot;
    const result = { status: 'completed', assistantMessage: 'Sent' };
    return { state: 'terminal', historyPersisted: true, result } as AgentExecutionSnapshot;
  };
  tabs.open('a', 'Title');
  tabs.setSnapshot('a', working as TaskTabSnapshot);
  await restore('a');
  expect(said().slice(0, 3)).toEqual(['Send it', 'Sent', 'And to Ada?']);
  expect(saved).toEqual([]);
  expect(streaming.resumeServiceExecution).toHaveBeenCalledOnce();
});

it.each<Partial<AgentExecutionSnapshot>>([
  { state: 'running' },
  { state: 'terminal', historyPersisted: true },
])(
  'who comes back before an answer of this page sees it whole, not the copy without secrets: %j',
  async (execution) => {
    const tasks: Record<string, Saved> = { other: { ...working, result: { status: 'completed' } } };
    const { restore, engine, session, tabs, said, streaming } = openRestore(tasks, execution);
    const { promise: answer, resolve: arrive } = Promise.withResolvers<object>();
    const execute = vi.fn(() => answer);
    const turn = engine.runAgentTurn(question.text, { execute });
    await vi.waitFor(() => expect(execute).toHaveBeenCalled());
    const taskId = session.snapshot().currentTaskId ?? '';
    await restore('other');
    const messages = [question, { role: 'assistant', text: 'PIN [redacted]' }] as const;
    const lastTurnId = tabs.get(taskId)?.snapshot?.lastTurnId;
    tasks[taskId] = { messages: [...messages], result: { status: 'completed' }, lastTurnId };
    await restore(taskId);
    expect(streaming.resumeServiceExecution).not.toHaveBeenCalled();
    arrive({ status: 'completed', assistantMessage: 'PIN 4711' });
    await turn;
    await restore(taskId);
    expect(said()).toEqual([question.text, 'PIN 4711']);
  },
);

it('shows the task that was asked for last, however long the others take', async () => {
  const finished = (text: string): Saved => ({
    messages: [question, { role: 'assistant', text }],
    result: { status: 'completed' },
  });
  const { restore, answers, said, session } = openRestore({ slow: finished('Old'), quick: finished('New') });
  const { promise: held, resolve: letGo } = Promise.withResolvers<void>();
  answers.set('slow', held);
  const first = restore('slow');
  const second = restore('quick');
  expect(await second).toBe(true);
  letGo();
  expect(await first).toBe(false);
  expect(said()).toEqual(['Send it', 'New']);
  expect(session.snapshot().currentTaskId).toBe('quick');
});

it('leaves the user with a task that was begun while another was being opened', async () => {
  const { restore, answers, engine, session, said } = openRestore({ slow: working });
  const { promise: held, resolve: letGo } = Promise.withResolvers<void>();
  answers.set('slow', held);
  const opening = restore('slow');
  await engine.runAgentTurn('New', { execute: () => ({ status: 'completed', assistantMessage: 'Done' }) });
  const { currentTaskId } = session.snapshot();
  letGo();
  expect(await opening).toBe(false);
  expect([session.snapshot().currentTaskId, said()]).toEqual([currentTaskId, ['New', 'Done']]);
});

it('keeps a message that is sent while its task is being shown again', async () => {
  const { restore, engine, said, activePage } = openRestore({ a: { ...working, result: {} } });
  await restore('a');
  const { promise: closing, resolve: close } = Promise.withResolvers<void>();
  activePage.closing = closing;
  const shownAgain = restore('a');
  await engine.runAgentTurn('More', { execute: () => ({ status: 'completed', assistantMessage: 'Done' }) });
  close();
  expect(await shownAgain).toBe(false);
  expect(said()).toEqual(['Send it', 'More', 'Done']);
});

it('leaves the keyboard to whoever writes before all of the task is there', async () => {
  const { restore, host, taskTitle } = openRestore({ a: working });
  const { promise: claimed, resolve: claim } = Promise.withResolvers<void>();
  host.claimed = claimed;
  const composer = document.createElement('textarea');
  document.body.append(taskTitle, composer);
  const opening = restore('a');
  await vi.waitFor(() => expect(document.activeElement).toBe(taskTitle));
  composer.focus();
  claim();
  expect(await opening).toBe(true);
  expect(document.activeElement).toBe(composer);
});

it('shows a task at work whose approved step still runs', async () => {
  // Also when something else was asked since.
  const { restore, page, shown } = openRestore({ a: { ...working, result: { status: 'completed' } } });
  const isAtWork = async () => {
    await restore('a');
    return shown.some(({ transient }) => transient);
  };
  const step = { approvalToken: 'step', threadId: 'a', turnId: 'turn', privateSession: false, note: null };
  page.taskExecutionScopes.start('a', 'workspace', { turnId: 'turn' });
  expect(await isAtWork()).toBe(false);
  proposals.hear({ ...step, state: 'runs' });
  expect(await isAtWork()).toBe(true);
  proposals.hear({ ...step, state: 'done' });
  expect(await isAtWork()).toBe(false);
});

it('knows what became of a step that was approved before this page was there', async () => {
  const permission = { approvalToken: 'earlier' };
  const execution = { reason: 'permission_required', needsUserInput: true, permission };
  const approved = { role: 'assistant', text: 'Press "Order"?', decision: { text: 'Approved' } } as const;
  const result = { ok: false, status: 'needs_input', execution };
  const task = { ...working, messages: [question, approved, { role: 'user', text: 'Was it done?' }], result };
  const { restore, shown, offered } = openRestore({ a: task as Saved });
  offered.mockReturnValue([{ label: 'Approve', permission } as MessageAction]);
  const standing = { approvalToken: 'earlier', threadId: 'a', turnId: 'turn', note: null, state: 'runs' };
  vi.stubGlobal('OrvanApi', { json: async () => ({ proposals: [standing] }) });
  await restore('a');
  expect(shown.some(({ transient }) => transient)).toBe(true);
  expect(shown.flatMap(({ actions = [] }) => actions)).toEqual([]);
});

it('takes no sign-in for the page of a task that works on the next message', async () => {
  const execution = { needsLogin: true, url: 'https://login.example.com/authorize' };
  const { restore, activePage } = openRestore({
    a: { ...working, result: { status: 'working', execution } },
  });
  await restore('a');
  expect(activePage.url).toBe('');
});

it.each([
  ['browser_login_required', 1],
  ['provider_authentication_required', 0],
])('opens the page of a sign-in again, but not that to a connected app: %s', async (reason, times) => {
  const execution = { needsLogin: true, reason, url: 'https://login.example.com/authorize' };
  const result = { status: 'needs_input', execution };
  const { restore, openLogin } = openRestore({ a: { ...working, result } });
  await restore('a');
  expect(openLogin).toHaveBeenCalledTimes(times);
});

it('says that a task is gone, unless something newer was asked for', async () => {
  const { restore } = openRestore({ a: working });
  const first = restore('gone');
  const second = restore('gone');
  expect(await first).toBe(false);
  await expect(second).rejects.toMatchObject({
    message: expect.stringContaining('saved history is unavailable'),
    retryable: false,
  });
});

it('shows how a task ended that comes back with its page', async () => {
  const browserContext = { kind: 'task', url: 'https://a.example' } as const;
  const result = { status: 'completed' };
  const { restore, showEnd } = openRestore({ a: { ...working, result, browserContext } });
  await restore('a');
  expect(showEnd).toHaveBeenCalledOnce();
});

it.each([
  ['is shown from its beginning after its only answer', [], false],
  ['shows what came of the step that was approved', [{ role: 'assistant', text: 'Ordered' }], true],
] as const)('a first request that comes back %s', async (_what, later, isFurtherOn) => {
  const messages = [question, { role: 'assistant', text: 'Press "Order"?' }, ...later] as const;
  const { restore, showEnd } = openRestore({
    a: { ...working, messages: [...messages], result: { status: 'completed' } },
  });
  await restore('a');
  expect(showEnd.mock.lastCall).toEqual([isFurtherOn, false, false]);
});

it('takes along who reads at the end of an answer until it is complete', async () => {
  const task = { ...working, result: { status: 'completed' } };
  const { restore, placeOfReader, showEnd, host } = openRestore({ a: task });
  await restore('a');
  const follow = vi.fn();
  placeOfReader.mockReturnValue(follow);
  const claim = Promise.withResolvers<void>();
  host.claimed = claim.promise;
  const restored = restore('a');
  // At once, and not only when all of the task is there: the conversation would be seen to jump.
  await vi.waitFor(() => expect(follow).toHaveBeenCalled());
  claim.resolve();
  await restored;
  expect(showEnd).toHaveBeenCalledOnce();
});

it('shows what another window has added while a page stood in the place of a task that was read to its end', async () => {
  const { restore, placeOfReader, scroller, showEnd } = openRestore({
    a: { ...working, result: { status: 'completed' } },
  });
  await restore('a');
  showEnd.mockClear();
  scroller.clientHeight = 0;
  const stay = vi.fn();
  placeOfReader.mockReturnValue(stay);
  await restore('a');
  expect(showEnd).toHaveBeenCalledOnce();
  expect(stay).not.toHaveBeenCalled();
});

it('tells an answer that is new when its turn ends from one that another window has told, and that is read', async () => {
  const { restore, showEnd } = openRestore({ a: { ...working, result: { status: 'completed' } } });
  /** What is on screen each time somebody looks. */
  let shown: string[] = [];
  const lastMessageElement = () => {
    const message = document.createElement('article');
    message.innerHTML = `<div class="message-markdown">${shown.shift()}</div>`;
    return message;
  };
  registerFeature('conversation', { lastMessageElement } as never);
  await restore('a');
  shown = ['The answer before', 'The new answer'];
  await restore('a');
  shown = ['The new answer', 'The new answer'];
  await restore('a');
  expect(showEnd.mock.calls.map(([, , isRead]: unknown[]) => isRead)).toEqual([false, false, true]);
});

it('whoever left an answer at its end comes back there while it is written', async () => {
  const { restore, scroller, showEnd } = openRestore({ a: working, b: working }, { state: 'running' });
  await restore('a');
  await restore('b');
  showEnd.mockClear();
  await restore('a');
  expect(scroller.scrollTo).toHaveBeenLastCalledWith(0, AT_END);
  expect(showEnd).not.toHaveBeenCalled();
});

const form = 'https://a.example/form';

it.each<[string, Saved]>([
  ['and not the form that an approved step has sent', { browserContext: { kind: 'task', url: form } }],
  ['also when its work was interrupted', { result: { status: 'blocked', execution: { url: form } } }],
])('shows the page of a task where it is now, %s', async (_, saved) => {
  const { restore, activePage, page } = openRestore({ a: { ...working, ...saved } });
  const openBrowserPageState = [{ id: 'page', url: 'https://a.example/thanks', taskOwnerId: 'a' }];
  page.browserSessionState.patch({ openBrowserPageState } as never);
  await restore('a');
  expect(activePage.url).toBe('https://a.example/thanks');
});

it('an automation that waits to be shown comes back beside the website that was opened for it', async () => {
  const execution = { ok: false, reason: 'workflow_recording_required', needsUserInput: true };
  const result = { status: 'needs_input', execution, pendingTask: { action: 'user_steps' } };
  const { restore, activePage, page } = openRestore({ a: { ...working, result } });
  const url = 'https://a.example/';
  page.browserSessionState.patch({ openBrowserPageState: [{ id: 'page', url, taskOwnerId: 'a' }] } as never);
  await restore('a');
  expect(activePage.url).toBe(url);
});

it('opens a conversation about a website beside it, and not at all without the website', async () => {
  const chat: Saved = { ...working, browserContext: { kind: 'page_chat', url: 'https://a.example' } };
  const { restore, showPageChat, activePage } = openRestore({ a: chat }, { state: 'running' });
  activePage.opens = false;
  expect(await restore('a')).toBe(false);
  expect(showPageChat).not.toHaveBeenCalled();
  activePage.opens = true;
  expect(await restore('a')).toBe(true);
  expect(showPageChat).toHaveBeenCalledWith(
    'page',
    expect.objectContaining({ id: 'a', messages: [expect.objectContaining(question)] }),
    { url: 'https://a.example/', duration: 320, wasOpen: false },
  );
});

it('opens it in a tab of its own when a task has taken over the one at that address', async () => {
  const url = 'https://a.example/';
  const { restore, tabs, activePage, page } = openRestore({
    a: { ...working, browserContext: { kind: 'page_chat', url } },
  });
  page.browserSessionState.patch({ openBrowserPageState: [{ id: 'taken', url }] } as never);
  tabs.open('other');
  tabs.bindBrowserContext('other', 'taken', url);
  await restore('a');
  expect(activePage.reuses).toBe(false);
});
