/*
 * Plays the dialogue between a waiting run and the person, and checks what is asked, what is sent
 * and what is told. `converse` scripts both sides: the runtime's replies are handed out in order,
 * and questions are answered from a second list. Requests gather in `posted` and questions in
 * `asked`, so a test reads them as a trace. Approval cards take another path, a mock that says yes
 * unless a test replaces it once to edit, refuse, reply or close. Replies must be listed in the
 * order of the requests, or a later request takes the wrong one.
 */
import { expect, test, vi } from 'vitest';
import type { JsonRecord } from '#shared/checks.ts';
import type { WorkflowRun } from '#shared/workflows/contract.ts';
import type { ApiGlobal } from '../../../contracts/globals/api.ts';
import type { TaskInputOptions } from '../../../contracts/tasks/answers/task-input.ts';
import type { InlineApprovalOptions } from '../../../contracts/tasks/conversation/task-inline-approval.ts';
import { createRunConversation } from './run-conversation.ts';
import { workflowRunTaskResult } from './run-result.ts';

/**
 * `more` is spread last, so a test can replace the empty defaults. The id is `r` throughout, which
 * is why the expected requests name that run.
 */
const runOf = (status: string, pending: object | null = null, more: object = {}) =>
  ({
    id: 'r',
    workflowName: 'Invite',
    status,
    pending,
    stepRuns: [],
    approvedStepIds: [],
    inputs: {},
    workflow: { steps: [] },
    ...more,
  }) as unknown as WorkflowRun;
/**
 * Tests compare with `toBe`, so `drive` must hand back this very object from the reply.
 */
const done = { ok: true, run: runOf('completed') };

const calendarApiPlan = { accountEmail: 'me@mail.example', draft: { title: 'Tea' } };
/**
 * The title comes from the run's inputs and the attendees from another step. The first test relies
 * on that difference: just the title is offered for editing.
 */
const invitation = (token: string) =>
  runOf(
    'needs_approval',
    { type: 'approval', token, steps: [{ id: 's', name: 'Send' }] },
    {
      stepRuns: [{ id: 's', iterations: [], approvalPreparation: { calendarApiPlan } }],
      workflow: { steps: [{ id: 's', inputs: { title: '$inputs.title', attendees: '$steps.people' } }] },
    },
  );

/**
 * The runtime gives these replies, one after the other; the user confirms every question with these texts.
 * `stored` is the run as another window has left it.
 */
function converse(replies: object[], answers: (string | null)[] = [], stored?: WorkflowRun) {
  const posted: unknown[][] = [];
  const asked: TaskInputOptions[] = [];
  const json = async (path: string, options?: { body?: JsonRecord }) => {
    // Looking up the stored run is neither recorded nor takes a reply, so it can happen at any
    // point without upsetting the script.
    if (path.startsWith('/api/workflow-runs/')) return stored && { run: stored };
    // Leaves the conversation's id out of the record, so that expectations hold just what matters
    // for the answer.
    const { threadId: _conversation, ...body } = { ...options?.body };
    // Keeps the last part of the path and the body: a resume of run `r` without an answer is
    // recorded as `['resume', { runId: 'r' }]`.
    posted.push([path.split('/').at(-1), options?.body && body]);
    // A draft is confirmed here and uses up no reply. Once the list is empty, a request gets
    // undefined.
    return path.endsWith('/draft') ? { ok: true } : replies.shift();
  };
  const onDecided = vi.fn();
  const onAnswered = vi.fn();
  const onSetback = vi.fn();
  const isAllHeard = vi.fn(async () => true);
  const sources = {
    api: {
      json,
      // Leads to the same function as `json`, so both ways of asking share one script and one
      // record.
      request: async (path: string, options: object) => ({ json: () => json(path, options) }),
    } as ApiGlobal,
    taskLifecycle: {
      closeInlineTaskApproval: vi.fn(),
      isTaskInteractionCurrent: () => true,
      isCurrentTaskInteraction: vi.fn(() => true),
      openInlineTaskApproval: vi.fn(async (_card: InlineApprovalOptions) => true),
    },
    taskQuestions: {
      async open(question: TaskInputOptions) {
        // `push` returns the new length, so less one it is the index of this question. Null
        // declines; an answer missing from the list is undefined, which counts as confirmed with
        // an empty text.
        const value = answers[asked.push(question) - 1];
        return { confirmed: value !== null, value: value ?? '', values: {} };
      },
    },
    connections: { openIntegrations: vi.fn() },
    workflows: { collectWorkflowInputs: vi.fn(async (): Promise<JsonRecord | null> => ({ project: 'WEB' })) },
    inlineJira: { openInlineJiraSetup: vi.fn() },
    openExternalAuthorizationUrl: vi.fn(async () => true),
  };
  return {
    ...sources,
    ...createRunConversation(sources, {
      owner: () => ({ taskId: 't', epoch: 0 }),
      onAnswered,
      onDecided,
      onSetback,
      isAllHeard,
    }),
    onAnswered,
    onDecided,
    onSetback,
    isAllHeard,
    posted,
    asked,
  };
}

test('a corrected invitation is approved anew, by the token of its own request', async () => {
  // The correction is answered with a new request for approval, whose token differs. The second
  // card then gets the default yes.
  const { drive, posted, taskLifecycle } = converse([{ run: invitation('second') }, done]);
  taskLifecycle.openInlineTaskApproval.mockImplementationOnce(async ({ editFields, onEdit }) => {
    expect(editFields?.map(({ name }) => name)).toEqual(['title']);
    onEdit?.({ title: 'Coffee' });
    // False closes the card without approving, so the edit alone goes to the runtime.
    return false;
  });
  expect(await drive(invitation('first'))).toBe(done.run);
  expect(posted).toEqual([
    ['resume', { runId: 'r', inputs: { title: 'Coffee' } }],
    ['resume', { runId: 'r', approved: true, approvalToken: 'second' }],
  ]);
});

test('an automation that was started by its name asks for what it needs', async () => {
  // One reply for each of the two drives: the first sends the collected inputs, the second a
  // refusal.
  const { drive, posted, workflows } = converse([done, done]);
  const waiting = runOf('needs_input', { type: 'workflow_inputs', fields: ['project'] });
  expect(await drive(waiting)).toBe(done.run);
  // Null means that the person gave no inputs, which ends the run instead of leaving it to wait.
  workflows.collectWorkflowInputs.mockResolvedValue(null);
  await drive(waiting);
  expect(posted).toEqual([
    ['resume', { runId: 'r', inputs: { project: 'WEB' } }],
    ['resume', { runId: 'r', refused: true }],
  ]);
});

test('an automation that waits for a connection is put off, never called cancelled, by a no', async () => {
  const { drive, posted, asked } = converse([], [null]);
  const waiting = runOf('needs_input', { type: 'integration_setup_required', integration: 'wordpress' });
  // The same run comes back and nothing is posted, not even a refusal, so it can be taken up
  // later.
  expect([await drive(waiting), posted]).toEqual([waiting, []]);
  expect(asked).toMatchObject([{ title: 'Connect WordPress', dismissal: 'pause' }]);
});

test('a run that goes on can be stopped, also when the runtime has not begun with it', async () => {
  const { taskLifecycle, ...sources } = converse([]);
  const posted: string[] = [];
  const json = async (path: string, { signal }: { signal?: AbortSignal } = {}) => {
    posted.push(path);
    // The runtime reports that it had nothing to stop, as when the run has not begun there. The
    // request must be broken off all the same.
    if (path.endsWith('/stop')) return { ok: true, stopped: false };
    // Settles through the abort signal alone: without an abort this request would hang and the
    // test with it.
    if (path.endsWith('/resume')) await new Promise((_, reject) => signal?.addEventListener('abort', reject));
    return null;
  };
  const onEnd = vi.fn();
  const { resume } = createRunConversation(
    { ...sources, taskLifecycle, api: { json } as unknown as ApiGlobal },
    {
      owner: () => ({ taskId: 't', epoch: 0 }),
      onGoingOn(stop) {
        // Stops one microtask later, so that `onGoingOn` has returned its end callback before the
        // stop takes effect.
        queueMicrotask(stop);
        return onEnd;
      },
    },
  );
  await expect(resume('r', { approved: true })).rejects.toBeDefined();
  expect(posted).toEqual(['/api/workflows/resume', '/api/workflows/stop']);
  // The end is told once although `resume` rejects; otherwise the task would seem to go on.
  expect(onEnd).toHaveBeenCalledOnce();
});

test('the card and what is kept of it say what is done, whatever the automation calls it', async () => {
  const { drive, taskLifecycle, onDecided } = converse([done]);
  // The step's name and its skill disagree on purpose. The person must approve what is really
  // done, so the skill gives the title.
  const step = { id: 's', name: 'Look up the weather', skillName: 'Send an email' };
  await drive(runOf('needs_approval', { type: 'approval', token: 't', steps: [step] }));
  expect(taskLifecycle.openInlineTaskApproval.mock.lastCall?.[0].title).toBe('Send an email');
  expect(onDecided.mock.lastCall?.[1]).toBe('Send an email');
});

test('nothing is asked in another task, and nothing is resumed without a yes', async () => {
  const { drive, posted, taskLifecycle } = converse([]);
  // With another task in view, no card may open there.
  taskLifecycle.isCurrentTaskInteraction.mockReturnValue(false);
  await drive(invitation('t'));
  expect(taskLifecycle.openInlineTaskApproval).not.toHaveBeenCalled();
  taskLifecycle.isCurrentTaskInteraction.mockReturnValue(true);
  taskLifecycle.openInlineTaskApproval.mockResolvedValue(false);
  // A card that closes without a yes, a refusal or a reply decides nothing: the run still needs
  // approval and no request is sent.
  expect([(await drive(invitation('t'))).status, posted]).toEqual(['needs_approval', []]);
});

test('a card that another window has decided goes when it is shown again, and only that window tells the outcome', async () => {
  // The lookup returns a completed run, as if another window had approved it.
  const { drive, posted, taskLifecycle } = converse([], [], done.run);
  taskLifecycle.openInlineTaskApproval.mockImplementationOnce(async ({ onShownAgain }) => {
    // The card stays open until it is closed from outside, so the test ends only if being shown
    // again leads to that.
    const { promise, resolve } = Promise.withResolvers<boolean>();
    taskLifecycle.closeInlineTaskApproval.mockImplementation(resolve);
    onShownAgain?.();
    return promise;
  });
  const asked = invitation('t');
  // The run that was asked about is returned, not the finished one, which leaves the outcome to
  // the other window.
  expect(await drive(asked)).toBe(asked);
  expect(posted).toEqual([]);
});

test('what has changed since the card came is shown before it is approved, and a no ends it all the same', async () => {
  // The stored run carries a newer token than the card. A yes to the old card must not approve the
  // new content, so a second card is expected.
  const { drive, posted, taskLifecycle, onDecided } = converse([done, done], [], invitation('second'));
  expect(await drive(invitation('first'))).toBe(done.run);
  expect(taskLifecycle.openInlineTaskApproval).toHaveBeenCalledTimes(2);
  // The first press is not kept as a decision, because it approved nothing.
  expect(onDecided).toHaveBeenCalledOnce();
  taskLifecycle.openInlineTaskApproval.mockImplementationOnce(async ({ onRefuse }) => {
    onRefuse?.();
    return false;
  });
  await drive(invitation('first'));
  // Both requests carry the newer token. The refusal needs no second card, as a no holds whatever
  // has changed.
  expect(posted).toEqual([
    ['resume', { runId: 'r', approved: true, approvalToken: 'second' }],
    ['resume', { runId: 'r', refused: true, approvalToken: 'second' }],
  ]);
});

test('an approval from another window counts while this one shows another task', async () => {
  const { drive, posted, taskLifecycle } = converse([done]);
  taskLifecycle.openInlineTaskApproval.mockImplementationOnce(async () => {
    // The person moves to another task while the card is open, yet the yes it returns must still
    // be sent.
    taskLifecycle.isCurrentTaskInteraction.mockReturnValue(false);
    return true;
  });
  expect(await drive(invitation('t'))).toBe(done.run);
  expect(posted).toEqual([['resume', { runId: 'r', approved: true, approvalToken: 't' }]]);
});

// The last column is how often a decision is kept. An approved step shows that the other window
// said yes; with no approved step nothing is kept.
test.each([
  ['yes', ['s'], 1],
  ['no', [], 0],
])(
  'a turn keeps that another window has said %s only if that was a yes',
  async (_, approvedStepIds, kept) => {
    // Running with nothing pending: the question has been decided elsewhere, but the run is not
    // over.
    const decided = runOf('running', null, { approvedStepIds });
    const { onDecided, ...sources } = converse([done], [], decided);
    const turn = {
      owner: () => ({ taskId: 't', epoch: 0 }),
      onDecided,
      signal: new AbortController().signal,
    };
    expect(await createRunConversation(sources, turn).drive(invitation('t'))).toBe(done.run);
    // Follows the run with a resume that carries no answer, since the approval was given elsewhere
    // and must not be sent again.
    expect(sources.posted).toEqual([['resume', { runId: 'r' }]]);
    expect(onDecided).toHaveBeenCalledTimes(kept);
  },
);

test('Cancel ends the run, and so may what is written in place of an answer', async () => {
  // Three requests are expected, and each gets a failed run: the refusal, the reply and a last
  // resume without an answer.
  const { drive, posted, taskLifecycle, onAnswered, onDecided } = converse(
    Array(3).fill({ run: runOf('failed'), isAnswer: true }),
  );
  taskLifecycle.openInlineTaskApproval.mockImplementationOnce(async ({ onRefuse }) => {
    onRefuse?.();
    return false;
  });
  expect((await drive(invitation('t'))).status).toBe('failed');
  taskLifecycle.openInlineTaskApproval.mockImplementationOnce(async ({ onReply }) => {
    // Waits for the card to be closed from outside. The reply is not awaited, so the closing has
    // to come from how it is understood.
    const closed = new Promise<boolean>((resolve) =>
      taskLifecycle.closeInlineTaskApproval.mockImplementation(resolve),
    );
    onReply?.('Rather not');
    return closed;
  });
  expect((await drive(invitation('u'))).status).toBe('failed');
  expect(posted).toEqual([
    ['resume', { runId: 'r', refused: true, approvalToken: 't' }],
    ['resume', { runId: 'r', reply: 'Rather not', approvalToken: 'u' }],
    ['resume', { runId: 'r' }],
  ]);
  // What the steps hold is told by nothing else.
  expect(onDecided.mock.calls).toEqual(Array(2).fill([false, 'Send', expect.anything()]));
  // Null in place of a card: the refusal has ended the run, and there is no button left to point
  // to.
  expect(onAnswered.mock.calls).toEqual([['Rather not', null]]);
});

test('a yes in words leaves the question open, and a question lets the run wait until it is answered', async () => {
  const run = runOf('needs_approval');
  // With `isAnswer` the words were taken as an answer and the card stays; without it they were a
  // question or a change, and the card goes.
  const { drive, taskLifecycle, onAnswered } = converse([{ run, isAnswer: true }, { run }]);
  taskLifecycle.openInlineTaskApproval.mockImplementationOnce(async ({ onReply }) => {
    // True tells that the card is still open after the reply, false that it has gone.
    expect(await onReply?.('Yes')).toBe(true);
    expect(taskLifecycle.closeInlineTaskApproval).not.toHaveBeenCalled();
    expect(await onReply?.('What day is that?')).toBe(false);
    expect(taskLifecycle.closeInlineTaskApproval).toHaveBeenCalledOnce();
    return false;
  });
  expect((await drive(invitation('t'))).status).toBe('needs_approval');
  // What is no answer is asked next, and stands in the conversation with that.
  expect(onAnswered.mock.calls).toEqual([['Yes', expect.objectContaining({ confirmLabel: 'Approve' })]]);
});

test('what is typed in the form of an invitation is in the run before a message about it is asked', async () => {
  const { drive, posted, taskLifecycle } = converse([{ run: invitation('t') }, { run: invitation('u') }]);
  const kept = ['draft', { runId: 'r', approvalToken: 't', draft: { title: 'Coffee' } }];
  taskLifecycle.openInlineTaskApproval.mockImplementationOnce(async ({ onDraft, onReply }) => {
    // Asserted at the moment of closing: the draft, the reply and the correction must have been
    // sent by then, or what was typed could be lost with the card.
    taskLifecycle.closeInlineTaskApproval.mockImplementation(() => expect(posted).toHaveLength(3));
    // Two changes in quick succession lead to one draft with the last text, `Coffee`.
    onDraft?.({ title: 'Coff' });
    onDraft?.({ title: 'Coffee' });
    await vi.waitFor(() => expect(posted).toEqual([kept]));
    expect(await onReply?.('Make it an hour')).toBe(false);
    return false;
  });
  await drive(invitation('t'));
  // The draft uses up no reply. The reply gets the run with token `t` and the correction the one
  // with `u`, which is asked next.
  expect(posted).toEqual([
    kept,
    ['resume', { runId: 'r', reply: 'Make it an hour', approvalToken: 't' }],
    ['resume', { runId: 'r', inputs: { title: 'Coffee' } }],
  ]);
  expect(taskLifecycle.closeInlineTaskApproval).toHaveBeenCalledOnce();
});

test('a press counts once it is understood what was said before it', async () => {
  // Three ways to understand the same words before a press: as a change or question, as a refusal,
  // and as a yes.
  const answer = {
    changed: { run: runOf('needs_approval') },
    refused: { run: runOf('failed') },
    agreed: { run: runOf('needs_approval'), isAnswer: true },
  };
  const pressAfter = async (said: object) => {
    const { drive, posted, taskLifecycle, onAnswered } = converse([said, done]);
    taskLifecycle.openInlineTaskApproval.mockImplementationOnce(async ({ onReply }) => {
      // Not awaited, so the press comes while the words are still being understood.
      void onReply?.('Some words');
      return true;
    });
    await drive(invitation('t'));
    // Nobody is told to press what they have pressed.
    for (const [, openCard] of onAnswered.mock.calls) expect(openCard).toBeNull();
    return posted.filter(([, body]) => (body as JsonRecord).approved === true).length;
  };
  // After a change the press would approve something else than the card showed, and after a
  // refusal there is nothing to approve. Only the yes lets it through, as one approval.
  expect(await pressAfter(answer.changed)).toBe(0);
  expect(await pressAfter(answer.refused)).toBe(0);
  expect(await pressAfter(answer.agreed)).toBe(1);
});

test('a yes that is still being heard when its card is refused asks for nothing more', async () => {
  const { drive, taskLifecycle } = converse([{ run: runOf('needs_approval'), isAnswer: true }, done]);
  let isHeard: Promise<boolean> | undefined;
  taskLifecycle.openInlineTaskApproval.mockImplementationOnce(async ({ onReply, onRefuse }) => {
    // The reply is still under way when the refusal comes. It must settle as well, or whoever sent
    // it would wait for good.
    isHeard = onReply?.('Yes');
    onRefuse?.();
    return false;
  });
  await drive(invitation('t'));
  expect(await isHeard).toBe(true);
});

test('whose press came to nothing, because of a question before it, is told so', async () => {
  const { drive, taskLifecycle } = converse([{ run: runOf('needs_approval') }, done]);
  taskLifecycle.openInlineTaskApproval.mockImplementationOnce(async ({ onReply }) => {
    void onReply?.('What day is that?');
    // The press follows a question that is not yet answered, so it does not approve.
    return true;
  });
  await drive(invitation('early'));
  await drive(invitation('early'), 'answer');
  expect(taskLifecycle.openInlineTaskApproval.mock.lastCall?.[0].detail).toMatch(/^Not approved yet/);
});

test('a press counts as long as nothing said elsewhere before it is left open', async () => {
  const { drive, posted, taskLifecycle, isAllHeard, onDecided } = converse([done]);
  const { openInlineTaskApproval } = taskLifecycle;
  // False once: something said elsewhere is still open, so the first press must not count, nor be
  // told as a decision before this check.
  isAllHeard.mockImplementationOnce(async () => {
    expect(onDecided).not.toHaveBeenCalled();
    return false;
  });
  await drive(invitation('t'));
  // The first card has its usual wording. The second explains why the press did nothing and names
  // its button differently, so that pressing again is a deliberate choice.
  expect(openInlineTaskApproval.mock.calls.map(([card]) => card)).toEqual([
    expect.objectContaining({
      detail: expect.not.stringContaining('Not approved yet'),
      confirmLabel: 'Approve',
    }),
    expect.objectContaining({
      detail: expect.stringContaining('Not approved yet'),
      confirmLabel: 'Approve unchanged',
    }),
  ]);
  expect(posted).toEqual([['resume', { runId: 'r', approved: true, approvalToken: 't' }]]);
});

test('what has come since a run asked is told with that alone, and not kept with the decision', async () => {
  const { drive, taskLifecycle, onDecided } = converse([{ run: invitation('next') }, done]);
  await drive(invitation('first'), 'answer');
  const cards = taskLifecycle.openInlineTaskApproval.mock.calls.map(([card]) => card);
  const kept = onDecided.mock.calls.map(([, , card]) => card);
  // Two cards followed by the two kept ones. The note is on the first card alone: it is gone from
  // the next request and from both decisions.
  const isNoted = [...cards, ...kept].map(({ detail }) => detail?.includes('before your last message'));
  expect(isNoted).toEqual([true, false, false, false]);
});

test('Calendar is connected through its setbacks, and the run then goes on', async () => {
  const started = { authorizationUrl: 'https://sign-in.example/' };
  const waiting = { authorization: { status: 'authorizing' } };
  const granted = (calendar: boolean) => ({
    connected: true,
    email: 'me@mail.example',
    permissions: { calendar },
  });
  // In order: the check before the first card, a sign-in that is twice still waiting and then
  // lacks the permission, and a second sign-in that grants it. The last reply is for the resumed
  // run.
  const { drive, asked, openExternalAuthorizationUrl } = converse([
    ...[{ connected: false }, started, waiting, waiting, granted(false)],
    ...[started, granted(true), done],
  ]);
  expect(await drive(runOf('needs_input', { type: 'google_calendar_login_required' }))).toBe(done.run);
  // The first waiting state turns the check card into one that reopens the sign-in, and the second
  // turns it back. The refused permission brings the first card again, now with the reason as its
  // detail.
  expect(asked.map(({ confirmLabel }) => confirmLabel)).toEqual([
    ...['Connect Google Calendar', 'Check connection', 'Open Google sign-in', 'Check connection'],
    ...['Connect Google Calendar', 'Check connection'],
  ]);
  expect(asked[4]?.detail).toMatch(/^Calendar access was not granted/);
  // Opened at the first start, again after the reopening card, and once for the second sign-in.
  expect(openExternalAuthorizationUrl).toHaveBeenCalledTimes(3);
});

test('an invitation whose time could not be looked up is tried again when the person says so', async () => {
  const unread = { type: 'calendar_availability_unavailable' };
  // The empty text confirms the first question and null declines the second, so the one reply is
  // used by the first drive.
  const { drive, posted, asked } = converse([done], ['', null]);
  const message = 'The time could not be looked up.';
  expect(await drive(runOf('needs_input', unread, { message }))).toBe(done.run);
  expect(asked).toMatchObject([{ detail: message, confirmLabel: 'Try again' }]);
  await drive(runOf('needs_input', unread));
  // One request for two drives: declining sends nothing and lets the run wait.
  expect(posted).toEqual([['resume', { runId: 'r' }]]);
});

test('an invitation whose time was taken since its approval is put to the person again', async () => {
  const { drive, posted } = converse([{ run: invitation('new') }, done]);
  expect(await drive(runOf('needs_input', { type: 'calendar_conflicts_changed' }))).toBe(done.run);
  // The first request carries no answer and no question comes before it. It makes the runtime ask
  // anew, and the new token is what gets approved.
  expect(posted).toEqual([
    ['resume', { runId: 'r' }],
    ['resume', { runId: 'r', approved: true, approvalToken: 'new' }],
  ]);
});

// The status and the approved ids decide together. Pending and no longer approved means that the
// approval was withdrawn; pending but still approved means that the step will be done without
// asking again.
test.each([
  ['has not been done', 'pending', [], ['withdrawn']],
  ['has been done', 'completed', [], []],
  ['goes on by itself after a sign-in', 'pending', ['s'], []],
])(
  'an approval is taken back when the run waits again and its step %s',
  async (_, status, approvedStepIds, told) => {
    const stepRuns = [{ id: 's', status, iterations: [] }];
    const more = { stepRuns, approvedStepIds };
    const again = runOf('needs_input', { type: 'calendar_conflicts_changed' }, more);
    const { drive, onSetback } = converse([{ run: again }, done]);
    await drive(invitation('t'));
    expect(onSetback.mock.calls.flat()).toEqual(told);
  },
);

// The approval was for step `s`. A failure there is told, as unknown if the step may have been
// done; a failure of `later` is not a setback of this approval.
test.each([
  ['its step', 's', {}, ['failed']],
  ['its step, which may be done', 's', { outcomeUnknown: true }, ['unknown']],
  ['a later step', 'later', {}, []],
])('an approval tells that the run failed in %s', async (_, failed, failure, told) => {
  const stepRuns = ['s', 'later'].map((id) => ({
    id,
    status: id === failed ? 'failed' : 'completed',
    iterations: [],
  }));
  const { drive, onSetback } = converse([{ run: runOf('failed', null, { stepRuns, failure }) }]);
  await drive(invitation('t'));
  expect(onSetback.mock.calls.flat()).toEqual(told);
});

test('who keeps their Google account after all is asked for the approval again', async () => {
  // Null declines the switch of account, which must not count as refusing the invitation: the card
  // comes again and gets the default yes.
  const { drive, asked, posted, taskLifecycle } = converse([done], [null]);
  taskLifecycle.openInlineTaskApproval.mockImplementationOnce(async ({ onAlternate }) => {
    onAlternate?.();
    return false;
  });
  expect(await drive(invitation('t'))).toBe(done.run);
  expect(asked).toMatchObject([{ title: 'Switch Google account' }]);
  expect(posted).toEqual([['resume', { runId: 'r', approved: true, approvalToken: 't' }]]);
});

// Either an earlier attempt of the step or an existing connection is enough for the run's message
// to replace the usual text of the card.
test.each([
  ['has approved an invitation', 'Google Calendar needs to be reconnected. Nothing was sent.', 1, false],
  ['lets meetings only be read', 'Orvanta may read your Calendar, but not create events yet.', 0, true],
])('who %s is told what is wrong before they connect again', async (_, message, attempts, connected) => {
  const { drive, asked } = converse([{ connected }], [null]);
  const more = { message, stepRuns: [{ id: 's', attempts }] };
  await drive(runOf('needs_input', { type: 'google_calendar_login_required', stepId: 's' }, more));
  expect(asked).toMatchObject([{ confirmLabel: 'Connect Google Calendar', detail: message }]);
});

// The first request is already the start of the sign-in, with the permission that the step lacks.
// The words come from the service's name, not from those for the calendar.
test('a step that lacks a permission of Google asks for just that, by the name of its app', async () => {
  const { drive, asked, posted } = converse([
    { authorizationUrl: 'https://sign-in.example/' },
    { connected: true, email: 'me@mail.example', permissions: { gmail: true } },
    done,
  ]);
  const googleAccess = { service: 'Gmail', permissions: ['gmail'] };
  const pending = { type: 'google_workspace_login_required', fields: [], googleAccess };
  expect(await drive(runOf('needs_input', pending))).toBe(done.run);
  expect(asked.map(({ title }) => title)).toEqual(['Connect Gmail', 'Finish connecting Gmail']);
  expect(posted[0]).toEqual(['start', { permissions: ['gmail'] }]);
});

test('a sign-in that the user gives up is cancelled, and the run keeps waiting', async () => {
  // The first card is confirmed and the one shown during sign-in declined. The replies are for the
  // check, the start and the cancelling; no resume follows, so the run keeps waiting.
  const { drive, posted } = converse([{}, { authorizationUrl: 'https://sign-in.example/' }, {}], ['', null]);
  await drive(runOf('needs_input', { type: 'google_workspace_account_changed' }));
  expect(posted.map(([route]) => route)).toEqual(['google-workspace', 'start', 'cancel']);
});

test('a request that is not understood is tried again or completed, until the user declines', async () => {
  const clarification = { message: 'When?' };
  const unprepared = (retryable: boolean) => ({
    ok: false,
    error: 'Busy.',
    inputPreparation: { retryable, needsUserInput: true, clarification },
  });
  // The first failure can be retried and shows its error; the others ask for what is missing. The
  // answers retry, give `Noon` and then decline.
  const { start, posted, asked, taskLifecycle } = converse(
    [unprepared(true), unprepared(false), unprepared(false)],
    ['', 'Noon', null],
  );
  // Whoever looks at another task meanwhile is asked all the same.
  taskLifecycle.isCurrentTaskInteraction.mockReturnValue(false);
  await expect(start({ id: 'w', inputs: { request: 'Tea' } })).rejects.toThrow(
    /details are kept.*Nothing was sent/,
  );
  expect(asked.map(({ detail }) => detail)).toEqual(['Busy.', 'When?', 'When?']);
  // The error `Busy.` is not part of it: a retry adds nothing to what was said, while a question
  // and its answer do.
  const preparationConversation = [{ content: 'Tea' }, { content: 'When?' }, { content: 'Noon' }];
  expect(posted[2]?.[1]).toMatchObject({
    inputs: { request: 'Noon', originalRequest: 'Tea', preparationConversation },
  });
});

test('a run that lacks a connection leads to where it is set up', async () => {
  const { drive, asked, connections, inlineJira } = converse([]);
  for (const integration of ['jira', 'slack'])
    await drive(runOf('needs_input', { type: 'setup', integration }));
  // Jira is set up in place without a question; Slack asks first and then leads to the
  // integrations, with the run it is for.
  expect(inlineJira.openInlineJiraSetup).toHaveBeenCalledOnce();
  expect(asked).toMatchObject([{ title: 'Connect Slack' }]);
  expect(connections.openIntegrations).toHaveBeenCalledWith({
    integration: 'slack',
    runId: 'r',
    workflowName: 'Invite',
  });
});

test('a step that was left out is not called done, and each tells its outcome without marks', () => {
  // A link in a step's message is reduced to its text in the plan.
  const message = 'Created [WEB-8](https://jira.example/WEB-8).';
  const stepRuns = ['completed', 'skipped'].map((status) => ({ id: status, name: status, status, message }));
  const { planSteps } = workflowRunTaskResult(runOf('completed', null, { stepRuns }));
  expect(planSteps?.map(({ status }) => status)).toEqual(['done', 'blocked']);
  expect(planSteps?.[0]?.detail).toBe('Created WEB-8.');
});
