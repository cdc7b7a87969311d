// What recorded steps put into a field, and whether somebody else has put the same into another one.
import { isOneOf } from '#shared/checks.ts';
import type { RecordedStep } from '#shared/workflows/recording.ts';

/** Stands for the key with which a text is entered, among the texts. */
export const ENTER = '\n';

const isEntry = ({ action }: RecordedStep) => isOneOf(action, ['fill', 'select']);
const entersText = ({ action, key = '', nextLine }: RecordedStep) =>
  action === 'press' && /(^|\+)Enter$/.test(key) && !nextLine;
const isInSameField = (one: RecordedStep, other: RecordedStep | undefined) =>
  one.tab === other?.tab && one.frame === other?.frame && one.selector === other?.selector;

/** The place of the first step that isn't in the same field as the given one: people click into it, and write line by line. */
export function endOfField(steps: readonly RecordedStep[], place: number): number {
  const end = steps.findIndex((step, at) => at > place && !isInSameField(step, steps[place]));
  return end < 0 ? steps.length : end;
}

/** The steps by which something stays: a field that was corrected keeps the last text, and one that takes entries has each. */
export function lastingEntries(steps: readonly RecordedStep[]): readonly RecordedStep[] {
  return steps.filter((step, place) => {
    const next = steps
      .slice(place + 1)
      .find((one) => isInSameField(one, step) && (isEntry(one) || entersText(one)));
    return isEntry(step) && !(next && isEntry(next));
  });
}

/** Whether all that the steps enter in a field was typed, in that order. */
export function wasTyped(inField: readonly RecordedStep[], typed: readonly string[]): boolean {
  const entries = lastingEntries(inField);
  const wanted = inField.filter((step) => entries.includes(step) || entersText(step));
  let rest = typed;
  return (
    entries.length > 0 &&
    wanted.every((step) => {
      const place = rest.indexOf(entersText(step) ? ENTER : (step.value ?? ''));
      rest = rest.slice(place + 1);
      return place >= 0;
    })
  );
}

/** Whether a way enters all that was recorded. One without a part of that would be taken the next day, too. */
export const entersAll = (way: readonly RecordedStep[], recorded: readonly RecordedStep[]): boolean =>
  lastingEntries(recorded).every(({ value }) => !value || way.some((step) => step.value?.includes(value)));
