import { isDeepStrictEqual } from 'node:util';

import { listOf, membersOf, textOf, type Unread } from '#shared/checks.ts';
import type { SaidMessage, SavedMessage } from '#shared/turns/history.ts';
import { latestMessages } from '#shared/turns/latest-messages.ts';
import { ANSWERED_WITH_ERROR, ownDeedOf, type ProposalState, TOLD_AS } from '#shared/turns/proposal.ts';
import type { DecidedStep } from './decided-runs.ts';

/**
 * How many of the latest decisions are told, and before them how many of what was done, or perhaps, and of
 * what was refused.
 */
const MOST = 4;
const MOST_DONE = 12;
const MOST_REFUSED = 8;
/** How many are named of the people who got something. */
const MOST_PEOPLE = 4;

const TOLD: { readonly [State in ProposalState]?: string } = {
  done: TOLD_AS.done,
  refused: TOLD_AS.refused,
  replaced: TOLD_AS.replaced,
  expired: TOLD_AS.expired,
  unknown: TOLD_AS.unknown,
};

const hasMetError = ({ given }: DecidedStep) => given === ANSWERED_WITH_ERROR;
const isDone = (step: DecidedStep) =>
  (step.state === 'done' && !hasMetError(step)) || ownDeedOf(step) !== undefined;

/**
 * The number of the person's newest message, the first being 1. A page may send the conversation without it.
 * A turn that only goes on with the last one, such as a retry, is not new.
 */
export function questionNumber(conversation: readonly unknown[], isNew = true): number {
  const said = listOf(conversation as unknown as Unread<readonly SavedMessage[]>)
    .map(membersOf)
    .filter(({ text }) => textOf(text).trim());
  const asked = said.filter(({ role }) => role === 'user').length;
  return said.at(-1)?.role === 'user' || !isNew ? Math.max(1, asked) : asked + 1;
}

/**
 * The conversation as the AI is told it: with what became of steps that it had proposed. Each is told with the question
 * that led to it: told later, it would seem to be about what was asked since. `question` is the number of the newest.
 * The decisions take the place of the oldest messages, so that a long conversation holds them within its limit, too.
 */
export function withDecidedProposals(
  said: readonly SaidMessage[],
  proposals: readonly DecidedStep[],
  question: number,
  mostMessages: () => number,
  request?: string,
): SaidMessage[] {
  // Asked for by a later message it may be another one: two notes for the same app look alike here.
  const isProposedAgain = ({ question: asked, subject, about, state }: DecidedStep, at: number) =>
    proposals
      .slice(at + 1)
      .some(
        (later) =>
          (later.question === asked || state === 'replaced') &&
          later.about === about &&
          isDeepStrictEqual(later.subject, subject),
      );
  // What was done stays done, whatever became of the next one like it.
  const decided = proposals.filter(
    (one, at) => TOLD[one.state] && (isDone(one) || !isProposedAgain(one, at)),
  );
  if (decided.length === 0) return [...said];
  const before = decided.slice(0, -MOST);
  const toldOnes = new Set([
    ...before.filter((one) => isDone(one) || one.state === 'unknown').slice(-MOST_DONE),
    ...before.filter(({ state }) => state === 'refused').slice(-MOST_REFUSED),
    ...decided.slice(-MOST),
  ]);
  const told = decided.filter((one) => toldOnes.has(one));

  const most = mostMessages();
  let messages = said;
  let all = withDecisions(messages, told, question);
  while (all.length > most && messages.length > 1) {
    messages = latestMessages(messages, messages.length - 1, request);
    all = withDecisions(messages, told, question);
  }
  return all;
}

function withDecisions(
  messages: readonly SaidMessage[],
  decided: readonly DecidedStep[],
  question: number,
): SaidMessage[] {
  const questions = messages.flatMap(({ role }, at) => (role === 'user' ? at : []));
  if (messages.at(-1)?.role !== 'user') questions.push(messages.length);
  /** Where the next question stands, or at the beginning when its own is left out. */
  const placeOf = ({ question: asked = question }: DecidedStep) =>
    question - asked >= questions.length
      ? 0
      : (questions[questions.length - Math.max(1, question - asked)] ?? 0);
  const told = Map.groupBy(decided, placeOf);
  const tell = (at: number): SaidMessage[] => {
    const lines = told.get(at)?.map((step) => {
      if (hasMetError(step)) return `${TOLD_AS.answeredWithError}: ${nameOf(step)}.`;
      const outcome = ownDeedOf(step)?.told ?? TOLD[step.state];
      return `${outcome}: ${nameOf(step)}.${step.given ? ` It gave ${step.given}.` : ''}`;
    });
    return lines ? [{ role: 'assistant', text: lines.join('\n') }] : [];
  };
  return [...messages.flatMap((message, at) => [...tell(at), message]), ...tell(messages.length)];
}

/**
 * The name of a decided step. Two messages are told apart by who got them, and two notes by what they say.
 */
function nameOf({ subject: { what, where, toWhom }, about }: DecidedStep): string {
  const people = toWhom.slice(0, MOST_PEOPLE).join(', ');
  const others = toWhom.length > MOST_PEOPLE ? ` and ${toWhom.length - MOST_PEOPLE} more` : '';
  const name = [what, where, people && `to ${people}${others}`].filter(Boolean).join(', ');
  return about ? `${name} (${about})` : name;
}
