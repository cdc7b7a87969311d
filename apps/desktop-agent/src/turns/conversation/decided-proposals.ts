import type { ProposalStanding, ProposalState } from '#shared/turns/proposal.ts';
import type { SaidMessage } from './sanitize-conversation.ts';

const MOST = 3;

const TOLD: { readonly [State in ProposalState]?: string } = {
  refused: 'The person refused this, and it was not done',
  expired: 'This can no longer be approved, and it was not done',
  unknown: 'This was begun, and nobody knows whether it was done; it must not be repeated unasked',
};

/** The conversation as the AI is told it: with what became of steps that it had proposed and that were not done. */
export function withDecidedProposals(
  messages: SaidMessage[],
  proposals: readonly ProposalStanding[],
): SaidMessage[] {
  const decided = proposals.flatMap(({ state, subject: { what, where } }) =>
    TOLD[state] ? `${TOLD[state]}: ${what}, ${where}.` : [],
  );
  if (decided.length === 0) return messages;
  // What the person says now is said after it, and may well change their mind.
  const before = messages.at(-1)?.role === 'user' ? messages.length - 1 : messages.length;
  return messages.toSpliced(before, 0, { role: 'assistant', text: decided.slice(-MOST).join('\n') });
}
