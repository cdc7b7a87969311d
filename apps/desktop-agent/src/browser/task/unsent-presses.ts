import type { Page } from 'playwright-core';

import type { BrowserJournalEntry } from '#shared/browser/task.ts';
import type { BrowserRun, HeldInput, TaskRecord } from './run-state.ts';

interface UnsentPress {
  readonly document: number;
  readonly entry: BrowserJournalEntry;
  /** What it would have sent. */
  readonly filledIn: TaskRecord['lastChange'];
}

/**
 * Presses that were never sent, by page. Where the person has written on it too, one can't be loaded anew,
 * and goes on showing what was never saved.
 */
const unsent = new WeakMap<Page, UnsentPress>();

export function noteUnsentPress(
  page: Page,
  { seen, message }: HeldInput,
  filledIn: TaskRecord['lastChange'],
): void {
  const error = `Nothing was sent by an earlier task that pressed here. ${message} Unless the person has saved it since, what the page shows of it is not saved.`;
  const entry = { op: 'earlier_task', ok: false, attempted: false, error };
  unsent.set(page, { document: seen.document, entry, filledIn });
}

export const forgetUnsentPress = (page: Page): unknown => unsent.delete(page);

/** Tells a task that begins on the page what the one before it has left there. */
export function recallUnsentPress({ page, observation, task, readOnly }: BrowserRun): void {
  const left = unsent.get(page);
  if (left?.document !== observation.document || task.journal.length > 0) return;
  task.journal.push(left.entry);
  // Else a task that only has to send it could end without, and be told as done. Who only asks something hears no more.
  if (!readOnly) task.lastChange = left.filledIn;
}
