import { isDeepStrictEqual } from 'node:util';

import type { ProposalStanding, ProposalState } from '#shared/turns/proposal.ts';
import type { SaidMessage } from './sanitize-conversation.ts';

const MOST = 4;

const TOLD: { readonly [State in ProposalState]?: string } = {
  done: 'The person approved this, and it was done',
  refused: 'The person refused this, and it was not done',
  expired: 'This can no longer be approved, and it was not done',
  unknown: 'This was begun, and nobody knows whether it was done; it must not be repeated unasked',
};

/**
 * The conversation as the AI is told it: with what became of steps that it had proposed. Each is told where the person
 * read of it, as they may have changed their mind since.
 */
export function withDecidedProposals(
  messages: SaidMessage[],
  proposals: readonly ProposalStanding[],
): SaidMessage[] {
  const isProposedAgain = ({ subject }: ProposalStanding, at: number) =>
    proposals.slice(at + 1).some((later) => isDeepStrictEqual(later.subject, subject));
  const decided = proposals.filter((one, at) => TOLD[one.state] && !isProposedAgain(one, at)).slice(-MOST);
  // What the person says now is said after it, too.
  let before = messages.at(-1)?.role === 'user' ? messages.length - 1 : messages.length;
  const told = new Map<number, string[]>();
  for (const { state, note, subject } of decided.toReversed()) {
    const read = messages.findLastIndex(
      ({ role, text }, at) => at < before && role === 'assistant' && text === note,
    );
    const place = read < 0 ? before : read + 1;
    told.set(place, [`${TOLD[state]}: ${subject.what}, ${subject.where}.`, ...(told.get(place) ?? [])]);
    if (read >= 0) before = read;
  }
  const tell = (at: number): SaidMessage[] =>
    told.has(at) ? [{ role: 'assistant', text: told.get(at)!.join('\n') }] : [];
  return [...messages.flatMap((message, at) => [...tell(at), message]), ...tell(messages.length)];
}
