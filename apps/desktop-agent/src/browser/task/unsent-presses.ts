import type { Page } from 'playwright-core';

import type { BrowserJournalEntry } from '#shared/browser/task.ts';
import type { BrowserRun, HeldInput } from './run-state.ts';

interface UnsentPress {
  readonly document: number;
  readonly entry: BrowserJournalEntry;
}

/** Where the person has written on it too, a page can't be loaded anew, and goes on showing what was never saved. */
const unsent = new WeakMap<Page, UnsentPress>();

export function noteUnsentPress(page: Page, { seen, message }: HeldInput): void {
  const error = `Pressed here by an earlier task. ${message} Unless the person has saved it since, what the page shows of it is not saved.`;
  const entry = { op: 'earlier_task', ok: false, attempted: false, error };
  unsent.set(page, { document: seen.document, entry });
}

export const forgetUnsentPress = (page: Page): unknown => unsent.delete(page);

/** Tells a task that begins on the page what the one before it has left there. */
export function recallUnsentPress({ page, observation, task }: BrowserRun): void {
  const left = unsent.get(page);
  if (left?.document === observation.document && task.journal.length === 0) task.journal.push(left.entry);
}
