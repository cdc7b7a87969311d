// What a task has pressed on a page and its site never got: the request was held, and nobody has approved it since. The page
// mostly shows such a press as if it were saved, so the card, the end of a task and the next one tell of it from here.
import type { Page } from 'playwright-core';

import { usedControl } from './commitment.ts';
import type { Step } from './execute.ts';
import type { BrowserRun, HeldInput, RunState, TaskRecord } from './run-state.ts';

export interface UnsentPress extends HeldInput {
  /** What was filled in before, which it would have sent. */
  readonly filledIn: TaskRecord['lastChange'];
  /** Something else was sent since, which may have taken it along. */
  readonly mayBeSent: boolean;
}

const unsent = new WeakMap<Page, readonly UnsentPress[]>();

/**
 * The presses of a document that were not sent. Once the page is loaded anew there are none: it shows what is saved.
 */
export const unsentPresses = (
  page: Page,
  { document }: Pick<HeldInput['seen'], 'document'>,
): readonly UnsentPress[] => unsent.get(page)?.filter(({ seen }) => seen.document === document) ?? [];

export function noteUnsentPress(page: Page, held: HeldInput, filledIn: TaskRecord['lastChange']): void {
  const controlOf = ({ step, seen }: HeldInput) => usedControl(step.args, seen.snapshot);
  const others = unsentPresses(page, held.seen).filter((press) => controlOf(press) !== controlOf(held));
  unsent.set(page, [...others, { ...held, filledIn, mayBeSent: false }]);
}

const isOneOf = (press: UnsentPress, requests: HeldInput['requests']) =>
  press.requests.some((one) => requests.includes(one));

/** Forgets what the person has pressed themselves, or approved. */
export function forgetUnsentPress(page: Page, requests: HeldInput['requests']): void {
  const others = unsent.get(page)?.filter((press) => !isOneOf(press, requests));
  if (others) unsent.set(page, others);
}

/** Notes that something else was sent from the page. Some save all that they show with it. */
export function noteSentBeside(page: Page): void {
  const presses = unsent.get(page)?.map((press) => ({ ...press, mayBeSent: true }));
  if (presses) unsent.set(page, presses);
}

/** What a task has pressed to change something, and leaves behind. */
export const leftPresses = ({ page, observation, task, held }: RunState): readonly UnsentPress[] =>
  unsentPresses(page, observation).filter(
    ({ entry }) =>
      entry === held?.entry || (entry.actionEffect === 'prepare' && task.journal.includes(entry)),
  );

/** Says of presses that they were not sent. */
export function unsentNote(presses: readonly UnsentPress[]): string {
  if (presses.length === 0) return '';
  const isSure = !presses.some(({ mayBeSent }) => mayBeSent);
  const messages = [...new Set(presses.map(({ message }) => message))].join(' ');
  return `${messages} ${isSure ? 'Nothing has been sent' : 'It may not be saved'}, whatever the page shows.`;
}

/** What a page shows as done while another step waits there, and its site surely never got. */
export function unsavedBeside(
  page: Page,
  { held }: Pick<Step, 'held'>,
  seen: Pick<HeldInput['seen'], 'document'>,
): string {
  const others = unsentPresses(page, seen).filter(
    (press) =>
      press.entry.actionEffect === 'prepare' && !press.mayBeSent && !isOneOf(press, held?.requests ?? []),
  );
  return [...new Set(others.map(({ name }) => name))].join(', ');
}

/** Tells a task that begins on the page what the one before it has left there. */
export function recallUnsentPresses({ page, observation, task, readOnly }: BrowserRun): void {
  if (task.journal.length > 0) return;
  for (const { message, filledIn, mayBeSent } of unsentPresses(page, observation)) {
    const error = `Nothing was sent by an earlier task that pressed here. ${message} Unless the person has saved it since, what the page shows of it is not saved.`;
    task.journal.push({ op: 'earlier_task', ok: false, attempted: false, error });
    // Else a task that only has to send it could end without, and be told as done. Who only asks something hears no more.
    if (!readOnly && !mayBeSent) task.lastChange = filledIn;
  }
}
