import type { Locator } from 'playwright-core';

import { DRAWN_LIST } from '../evidence/action-error.ts';
import { chosenBehindDrawn, followsChoice } from './drawn-list.in-page.ts';

/** Chooses in a list of the page. Behind one that the page draws itself, the choice must show there, or it is taken back. */
export async function chooseInList(
  list: Pick<Locator, 'evaluate' | 'selectOption'>,
  values: Parameters<Locator['selectOption']>[0],
  options: Parameters<Locator['selectOption']>[1],
): Promise<string[]> {
  const before = await list.evaluate(chosenBehindDrawn, undefined, options);
  const chosen = await list.selectOption(values, options);
  if (before && !(await list.evaluate(followsChoice, before, options))) throw new Error(DRAWN_LIST);
  return chosen;
}
