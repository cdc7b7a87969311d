import { isDeepStrictEqual } from 'node:util';

import { membersOf, textOf } from '#shared/checks.ts';
import { type ProposalStanding, type ProposalState, TOLD_AS_DONE } from '#shared/turns/proposal.ts';
import type { SaidMessage } from './sanitize-conversation.ts';

/** Of the latest decisions so many are told. */
const MOST = 4;
/** What was done before them, for a question that is no longer told, is told in one message. */
const MOST_EARLIER = 12;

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
 * The decisions take the place of the oldest messages, so that a long conversation holds them within its limit, too.
 */
export function withDecidedProposals(
  said: readonly SaidMessage[],
  proposals: readonly ProposalStanding[],
  question: number,
  mostMessages: () => number,
): SaidMessage[] {
  const isProposedAgain = ({ subject }: ProposalStanding, at: number) =>
    proposals.slice(at + 1).some((later) => isDeepStrictEqual(later.subject, subject));
  const decided = proposals.filter((one, at) => TOLD[one.state] && !isProposedAgain(one, at));
  if (decided.length === 0) return [...said];

  const room = said.length > 0 ? mostMessages() - Math.min(decided.length, MOST + 1) : 0;
  const messages = said.slice(-Math.max(1, room));
  const questions = messages.flatMap(({ role }, at) => (role === 'user' ? at : []));
  if (messages.at(-1)?.role !== 'user') questions.push(messages.length);
  const questionsSince = ({ question: asked = question }: ProposalStanding) => question - asked;
  const isLeftOut = (one: ProposalStanding) => questionsSince(one) >= questions.length;
  /** Where the next question stands, or at the beginning when its own is left out. */
  const placeOf = (one: ProposalStanding) =>
    isLeftOut(one) ? 0 : (questions[questions.length - Math.max(1, questionsSince(one))] ?? 0);
  const earlier = decided
    .slice(0, -MOST)
    .filter((one) => one.state === 'done' && isLeftOut(one))
    .slice(-MOST_EARLIER);
  const told = Map.groupBy([...earlier, ...decided.slice(-MOST)], placeOf);
  const tell = (at: number): SaidMessage[] => {
    const lines = told
      .get(at)
      ?.map(({ state, subject }) => `${TOLD[state]}: ${subject.what}, ${subject.where}.`);
    return lines ? [{ role: 'assistant', text: lines.join('\n') }] : [];
  };
  return [...messages.flatMap((message, at) => [...tell(at), message]), ...tell(messages.length)];
}
