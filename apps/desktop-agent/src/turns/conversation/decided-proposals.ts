import { isDeepStrictEqual } from 'node:util';

import { membersOf, textOf } from '#shared/checks.ts';
import { type ProposalStanding, type ProposalState, TOLD_AS_DONE } from '#shared/turns/proposal.ts';
import type { SaidMessage } from './sanitize-conversation.ts';

const MOST = 4;

const TOLD: { readonly [State in ProposalState]?: string } = {
  done: TOLD_AS_DONE,
  refused: 'The person refused this, and it was not done',
  expired: 'This can no longer be approved, and it was not done',
  unknown: 'This was begun, and nobody knows whether it was done; it must not be repeated unasked',
};

/** Which of the person's messages the newest is, the first being 1. A page may send the conversation without it. */
export function questionNumber(conversation: readonly unknown[]): number {
  const said = conversation.map(membersOf).filter(({ text }) => textOf(text).trim());
  const asked = said.filter(({ role }) => role === 'user').length;
  return said.at(-1)?.role === 'user' ? asked : asked + 1;
}

/**
 * The conversation as the AI is told it: with what became of steps that it had proposed. Each is told with the question
 * that led to it: told later, it would seem to be about what was asked since. `question` is the number of the newest.
 */
export function withDecidedProposals(
  messages: SaidMessage[],
  proposals: readonly ProposalStanding[],
  question: number,
): SaidMessage[] {
  const isProposedAgain = ({ subject }: ProposalStanding, at: number) =>
    proposals.slice(at + 1).some((later) => isDeepStrictEqual(later.subject, subject));
  const decided = proposals.filter((one, at) => TOLD[one.state] && !isProposedAgain(one, at)).slice(-MOST);
  const questions = messages.flatMap(({ role }, at) => (role === 'user' ? at : []));
  if (messages.at(-1)?.role !== 'user') questions.push(messages.length);
  /** Where the next question stands. The oldest ones may have been left out. */
  const placeOf = ({ question: asked = question }: ProposalStanding) =>
    questions[questions.length - Math.max(1, question - asked)] ?? 0;
  const told = Map.groupBy(decided, placeOf);
  const tell = (at: number): SaidMessage[] => {
    const lines = told
      .get(at)
      ?.map(({ state, subject }) => `${TOLD[state]}: ${subject.what}, ${subject.where}.`);
    return lines ? [{ role: 'assistant', text: lines.join('\n') }] : [];
  };
  return [...messages.flatMap((message, at) => [...tell(at), message]), ...tell(messages.length)];
}
