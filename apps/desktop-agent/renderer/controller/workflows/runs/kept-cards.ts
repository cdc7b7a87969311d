// A run's card goes with its answer. The conversation keeps what it was about, and what was decided.
import {
  APPROVED,
  DISCARDED,
  NOT_COMPLETED,
  NOT_CONFIRMED,
  type ProposalDecision,
} from '#shared/turns/proposal.ts';
import { isPendingApproval, type PendingApproval, type WorkflowRun } from '#shared/workflows/run.ts';
import type { ConversationMessage } from '../../../contracts/tasks/conversation/conversation.ts';
import type { InlineApprovalOptions } from '../../../contracts/tasks/conversation/task-inline-approval.ts';
import type { TaskOutput } from '../../../contracts/tasks/conversation/task-output.ts';
import type { PageParts } from '../../page-parts.ts';
import type { Setback } from './run-conversation.ts';

export interface AskedCard {
  /** What is done. */
  readonly what: string;
  readonly card: InlineApprovalOptions;
}

const NOT_CARRIED_OUT = 'Not carried out';
const SETBACKS: Readonly<Record<Setback, string>> = {
  withdrawn: NOT_CARRIED_OUT,
  failed: NOT_COMPLETED,
  unknown: NOT_CONFIRMED,
};

/** Cards that went because the person wrote something, which may refuse or change what they ask. By run. */
const unanswered = new Map<string, AskedCard & Pick<PendingApproval, 'token' | 'steps'>>();

export function keepDecision(page: PageParts, taskId: string, isApproved: boolean, asked: AskedCard): void {
  const decision = decisionOn(page, isApproved ? APPROVED : DISCARDED, asked);
  tellMeanwhile(page, taskId, (output) =>
    output.append('assistant', asked.card.detail ?? '', [], { decision }),
  );
}

/**
 * Keeps with the conversation what a card has taken for its answer. A yes in words leaves it open, and is
 * told so.
 */
export function keepWords(
  page: PageParts,
  taskId: string,
  said: string,
  openCard: InlineApprovalOptions | null,
): void {
  tellMeanwhile(page, taskId, (output) => {
    output.append('user', page.conversation.redactSensitiveMessage(said));
    if (openCard)
      output.append(
        'assistant',
        `A yes in words runs nothing. To go ahead, press “${openCard.confirmLabel}”.`,
      );
  });
  // The messages have moved the card down, and scroll into view themselves with the next frame.
  if (openCard && page.outputs.capture(taskId).isVisible())
    requestAnimationFrame(() => page.conversation.settleCompletedConversationViewport(true, true));
}

/** Adds to a conversation before the line that says that something goes on there. */
function tellMeanwhile(
  { outputs, conversation }: PageParts,
  taskId: string,
  tell: (output: TaskOutput) => void,
): void {
  const output = outputs.capture(taskId);
  const isWorking = output.isVisible() && conversation.conversationMessages().at(-1)?.transient === true;
  if (isWorking) conversation.removeTransientWorkingMessage();
  tell(output);
  if (isWorking) conversation.appendRespondingMessage();
}

/**
 * Tells that the last approval did not lead to what it was for. Unless it was withdrawn, it has been used all
 * the same.
 */
export function tellSetback({ outputs, conversation }: PageParts, taskId: string, setback: Setback): void {
  const told = { text: SETBACKS[setback], isApproved: setback !== 'withdrawn' };
  function withSetback<Message extends Pick<ConversationMessage, 'decision'>>(messages: readonly Message[]) {
    const last = messages.findLast(({ decision }) => decision?.isApproved);
    return messages.map((message) =>
      message === last && message.decision
        ? { ...message, decision: { ...message.decision, ...told } }
        : message,
    );
  }
  const output = outputs.capture(taskId);
  output.commitVisible(() =>
    conversation.setConversationMessages(withSetback(conversation.conversationMessages())),
  );
  output.store((snapshot) => ({ ...snapshot, messages: withSetback(snapshot.messages ?? []) }));
}

export function keepUnanswered({ id, pending }: WorkflowRun, asked: AskedCard): void {
  if (!isPendingApproval(pending)) return;
  const { token, steps } = pending;
  unanswered.set(id, { ...asked, token, steps });
}

/** The run as it stands after what the person wrote: tells where it asked before what became of that. */
export function settleUnanswered(page: PageParts, taskId: string, run: WorkflowRun): void {
  const asked = unanswered.get(run.id);
  const isOpen = isPendingApproval(run.pending) && run.pending.token === asked?.token;
  if (!asked || isOpen) return;
  unanswered.delete(run.id);
  const isRefused = run.failure?.reason === 'approval_refused';
  // Another window may have approved it meanwhile.
  const isApproved = asked.steps.some(
    ({ id }) =>
      run.approvedStepIds.includes(id) || run.stepRuns.some((one) => one.id === id && one.attempts > 0),
  );
  if (isApproved && !isRefused) return;
  const { conversation, outputs } = page;
  const decision = decisionOn(page, isRefused ? DISCARDED : NOT_CARRIED_OUT, asked);
  const messages = withDecisionOnRun(conversation.conversationMessages(), run.id, decision);
  const output = outputs.capture(taskId);
  if (!messages || !output.isVisible()) return;
  conversation.setConversationMessages(messages);
  output.store((snapshot) => ({ ...snapshot, messages: conversation.currentConversationSnapshot() }));
}

/**
 * The messages with the decision on a run. It goes to the last one before the person's own that told that the
 * run waits.
 */
export function withDecisionOnRun(
  messages: readonly ConversationMessage[],
  runId: string,
  decision: ProposalDecision,
): readonly ConversationMessage[] | null {
  const said = messages.findLastIndex(({ role }) => role === 'user');
  const at = messages.findLastIndex(({ waitingRunId }, place) => place < said && waitingRunId === runId);
  const message = messages[at];
  return message && !message.decision ? messages.with(at, { ...message, decision }) : null;
}

function decisionOn(
  { history }: Pick<PageParts, 'history'>,
  text: string,
  { what, card: { title = '', review = [] } }: AskedCard,
): ProposalDecision {
  const execution = {
    reason: 'permission_required',
    approvalPreview: { kind: 'page_action', summary: title, fields: review },
  } as const;
  const approvalPreview = history.historySafeResult({ execution })?.execution?.approvalPreview;
  return {
    text,
    what,
    isApproved: text === APPROVED,
    at: new Date().toISOString(),
    ...(approvalPreview && review.length > 0 && { shown: { where: '', toWhom: [], approvalPreview } }),
  };
}
