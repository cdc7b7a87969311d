// What an answer may tell as done in a connected app, and no call has done.
import type { AnyFacts } from '#shared/ai/operations.ts';
import { listOf, membersOf, textOf, type Unread } from '#shared/checks.ts';
import type { ProviderTranscriptEntry } from '#shared/providers/plan.ts';
import type { PlannedGoal } from '#shared/turns/plan.ts';
import { shownSinceChange } from './answers.ts';
import { FINDS } from './provider-calls.ts';

/**
 * Why an answer may tell of a change that was not made, as far as the calls show; empty when nothing speaks for that. The
 * answer may be true all the same, such as that there was nothing to change. After a change that the app refuses there is
 * none: the task ends with its reason.
 */
export function changeNotMade(answer: string, { goal, request, transcript, context }: AnyFacts): string {
  const { effect, outcome } = membersOf(goal as Unread<PlannedGoal>);
  if (effect !== 'state_change') return '';
  const calls = listOf(transcript as Unread<readonly ProviderTranscriptEntry[]>).map(membersOf);
  // Where an app says of no tool what it does, a mere look was approved, too, and an answer is allowed after it.
  const changes = calls.filter(
    ({ tool, approval }) => approval && !membersOf(approval).isOfEarlierStep && !FINDS.test(textOf(tool)),
  );
  if (changes.length === 0)
    return membersOf(context).completionAllowed ? 'No call has changed anything.' : '';
  // Other steps may do the rest of the request.
  const wish = textOf(outcome) || textOf(request);
  const missing = changes.length === 1 && otherOfTwo(wish, answer, shownSinceChange(calls));
  return missing ? `One call was made, and it has nothing of "${missing}".` : '';
}

/**
 * Of two things that a wish joins, as in "eggs and flour", the one that is not in the calls when the other is. Small
 * models add one of them and say that they added both. An answer that names only what was done is true.
 */
function otherOfTwo(wish: string, answer: string, calls: readonly unknown[]): string | undefined {
  const done = JSON.stringify(calls).toLowerCase();
  const told = wordsOf(answer);
  const words = wordsOf(wish);
  return words
    .flatMap((word, at) => (ANDS.has(word) ? [[words[at - 1] ?? '', words[at + 1] ?? '']] : []))
    .map((pair) => [pair.find((word) => done.includes(word)), pair.find((word) => !done.includes(word))])
    .find(([made, other]) => made && other && (told.includes(other) || !told.includes(made)))?.[1];
}

const segmenter = new Intl.Segmenter(undefined, { granularity: 'word' });
const wordsOf = (text: string) =>
  Array.from(segmenter.segment(text.toLowerCase()))
    .filter(({ isWordLike }) => isWordLike)
    .map(({ segment }) => segment);

/** "And" in languages where that is a word of its own, and none that means something else in another one. */
const ANDS = new Set(
  ['en', 'de', 'fr', 'es', 'it', 'sv', 'da', 'ru', 'uk', 'el', 'tr', 'hu', 'ro', 'id', 'vi', 'hi', 'zh']
    .flatMap((language) => new Intl.ListFormat(language).formatToParts(['1', '2']))
    .flatMap(({ type, value }) => (type === 'literal' ? value.trim() : [])),
);
