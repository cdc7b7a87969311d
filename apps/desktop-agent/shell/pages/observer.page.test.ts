/*
 * Checks that observing a page whose document already has the keyboard sends a focus message at
 * once.
 */
import { expect, test, vi } from 'vitest';
import type { IsolatedEnd } from './isolated-end.in-page.ts';
import { observePage } from './observer.in-page.ts';

test('a document that arrives where the keyboard is already tells of it', () => {
  // Set before observePage runs, since no focus event follows here.
  vi.spyOn(document, 'hasFocus').mockReturnValue(true);
  const send = vi.fn<IsolatedEnd['send']>();
  const end: Partial<IsolatedEnd> = { mainFrame: true, listen: () => {}, onRewritten: () => {}, send };
  observePage(end as IsolatedEnd, 'page', 'pointer');
  expect(send).toHaveBeenCalledWith('page', { kind: 'focus' });
});
