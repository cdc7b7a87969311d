import type { Locator } from 'playwright-core';

import { releaseHandles } from '../targets/handles.ts';
import { labelToClick } from './targets.in-page.ts';

/**
 * Ticks a box or a round button, or takes the tick away. It is pressed by its label, as a person does: many pages draw a
 * face of their own over it.
 */
export async function setTicked(
  box: Locator,
  checked: boolean,
  options: Parameters<Locator['setChecked']>[1] & { readonly timeout: number },
): Promise<void> {
  const found = await box.evaluateHandle(labelToClick, undefined, options);
  try {
    const label = found.asElement();
    if (label && (await label.isVisible())) await label.setChecked(checked, options);
    else await box.setChecked(checked, options);
  } finally {
    await releaseHandles([found]);
  }
}
