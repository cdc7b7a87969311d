/*
 * Checks what a task's conversation shows once an approval card has gone: which message receives
 * the decision, with which words, and whether the view follows. The page is a stub cast to its
 * type, with just the members that the function under test reaches, so another member would fail
 * when called. Messages and snapshots are held in local variables that the stubs replace, and the
 * assertions read those afterwards.
 */
import { expect, test, vi } from 'vitest';

import type { ProposalDecision } from '#shared/turns/proposal.ts';
import type { WorkflowRun } from '#shared/workflows/run.ts';
import type { ConversationMessage } from '../../../contracts/tasks/conversation/conversation.ts';
import type { PageParts } from '../../page-parts.ts';
import { keepUnanswered, keepWords, settleUnanswered, tellSetback } from './kept-cards.ts';

const run = { id: 'r', approvedStepIds: [] as string[], stepRuns: [], pending: null };
/**
 * The token decides whether a card is still open: `waiting('first')` matches the kept card, any
 * other token means that the run has asked anew.
 */
const waiting = (token: string, approvedStepIds: string[] = []) =>
  ({
    ...run,
    approvedStepIds,
    pending: { type: 'approval', token, steps: [{ id: 'a' }] },
  }) as unknown as WorkflowRun;
const refused = { ...run, failure: { reason: 'approval_refused' } } as unknown as WorkflowRun;

// The third row leaves its card kept for run `r`, as nothing was settled; the fourth row then
// overwrites it.
test.each<[string, WorkflowRun, string | undefined]>([
  ['refuses it', refused, 'Discarded'],
  ['changes it', waiting('second'), 'Not carried out'],
  ['leaves it as it is', waiting('first'), undefined],
  ['comes after another window has approved it', waiting('next', ['a']), undefined],
])('a card that a message has taken away tells what became of it: one that %s', (_what, now, told) => {
  // The last message of the user is at index 1, so the decision belongs to index 0. Index 2 also
  // names the run, but is the newer question and must stay undecided.
  let messages = [
    { role: 'assistant', text: 'Approve it.', waitingRunId: 'r' },
    { role: 'user', text: 'Hm' },
    { role: 'assistant', text: 'Approve it.', waitingRunId: 'r' },
  ] as unknown as readonly ConversationMessage[];
  const page = {
    conversation: {
      conversationMessages: () => messages,
      currentConversationSnapshot: () => [],
      setConversationMessages: (next: typeof messages) => (messages = next),
    },
    outputs: { capture: () => ({ isVisible: () => true, store: () => null }) },
    history: { historySafeResult: (result: unknown) => result },
  } as unknown as PageParts;
  // A decision holds `shown` only if there is something to review, so the list must not be empty.
  const review = [{ label: 'Text', value: 'Tea' }];
  keepUnanswered(waiting('first'), { what: 'Publish', card: { title: 'Publish', review } });
  settleUnanswered(page, 't', now);
  const decisions: (ProposalDecision | undefined)[] = messages.map(({ decision }) => decision);
  expect(decisions.map((decision) => decision?.text)).toEqual([told, undefined, undefined]);
  expect(decisions[0]?.shown?.approvalPreview.fields).toEqual(told && review);
});

test.each([true, false])(
  'a card that a yes leaves open comes into view again below what is said to that, if its task is shown: %s',
  (isShown) => {
    const settleCompletedConversationViewport = vi.fn();
    // Drawing at once makes the scroll happen before the assertion.
    vi.stubGlobal('requestAnimationFrame', (draw: () => void) => draw());
    const page = {
      conversation: {
        conversationMessages: () => [],
        redactSensitiveMessage: String,
        settleCompletedConversationViewport,
      },
      outputs: { capture: () => ({ isVisible: () => isShown, append: () => null }) },
    } as unknown as PageParts;
    keepWords(page, 't', 'yes', { confirmLabel: 'Approve' });
    vi.unstubAllGlobals();
    expect(settleCompletedConversationViewport.mock.calls).toEqual(isShown ? [[true, true]] : []);
  },
);

test.each([
  ['withdrawn', { text: 'Not carried out', isApproved: false }],
  ['failed', { text: 'Approved, but not completed', isApproved: true }],
] as const)('only the last approval tells that it was %s, also in a task off screen', (setback, told) => {
  const approved = { text: 'Approved by you', isApproved: true };
  let snapshot = { messages: [{ decision: approved }, { decision: approved }, { text: 'Working' }] };
  const output = {
    // A false here, without running the callback, stands for a task off screen, so the change can
    // reach the stored snapshot alone.
    commitVisible: () => false,
    store: (change: (held: typeof snapshot) => typeof snapshot) => (snapshot = change(snapshot)),
  };
  tellSetback({ outputs: { capture: () => output } } as unknown as PageParts, 't', setback);
  expect(snapshot.messages.map(({ decision }) => decision)).toEqual([approved, told, undefined]);
});
