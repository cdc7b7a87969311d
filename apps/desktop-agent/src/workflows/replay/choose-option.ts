// Chooses in a list what was chosen when it was recorded, by the words that the person read.
import type { Locator } from 'playwright-core';
import { type ListOption, listOptions } from '#shared/workflows/list-options.in-page.ts';
import type { RecordedStep } from '#shared/workflows/recording.ts';
import { takeKeys } from '../../browser/contract.ts';
import { poll } from './patience.ts';

export const OPTION_GONE = 'recorded option is no longer offered';

/** What may change in the words of an entry that stays the same one: its price, and how many it holds. */
const PASSING = /\p{Sc}\s?\d+(?:[.,]\d+)*|\d+(?:[.,]\d+)*\s?\p{Sc}|\(\d+\)/gu;
/** How the words begin that a site adds to those of an entry. Another number makes it another one. */
const ADDED = /^[,;:]?\s[(–-]?\s?\p{L}/u;

export async function chooseOptions(
  list: Locator,
  { value = '', values = [value], options: names }: RecordedStep,
  options: { readonly timeout: number; readonly signal: AbortSignal | undefined },
  waitMs: number,
): Promise<void> {
  // A list may get its entries late.
  const chosen = await poll(waitMs, 250, async () => {
    const offered = await list.evaluate(listOptions, null, options);
    const found = values.map((one, place) => optionMeant(offered, one, names?.[place]));
    if (!found.every((one) => one !== undefined)) return null;
    return { found, others: offered.filter((one) => one.selected && !found.includes(one)) };
  });
  if (!chosen) throw new Error(OPTION_GONE);
  // Many fields save themselves when they are left. Until then the person may be writing elsewhere.
  await list.evaluate(takeKeys, undefined, options);
  await list.focus(options);
  if (chosen.others.length === 0 && chosen.found.every(({ selected }) => selected)) return;
  await list.selectOption(
    chosen.found.map(({ label, value }) => ({ label, value })),
    options,
  );
}

/**
 * The entry that was chosen. Its value may be another one's by now: that decides only between entries of the same words,
 * and where nobody noted the words.
 */
function optionMeant(
  offered: readonly ListOption[],
  value: string,
  name: string | undefined,
): ListOption | undefined {
  const hasValue = (one: ListOption) => one.value === value;
  if (name === undefined) return offered.find(hasValue);
  const same = offered.filter((one) => one.name === name);
  if (same.length > 0) return same.length === 1 ? same[0] : same.find(hasValue);
  const lasting = (text: string) => text.replace(PASSING, '').replace(/\s+/g, ' ').trim();
  const alike = offered.filter((one) => lasting(one.name) === lasting(name));
  if (alike.length > 0) return lasting(name) && alike.length === 1 ? alike.find(hasValue) : undefined;
  const grown = offered.filter((one) => one.name.startsWith(name) && ADDED.test(one.name.slice(name.length)));
  return name && grown.length === 1 ? grown.find(hasValue) : undefined;
}
