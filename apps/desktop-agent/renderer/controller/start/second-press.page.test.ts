import { expect, test } from 'vitest';

import { createPageLifetime } from '../../bundle/core/page-lifetime.ts';
import { dropStrayPresses } from './second-press.ts';

test('the second press of a double one does nothing to what has come in place of the control under the first', () => {
  const lifetime = createPageLifetime(window);
  dropStrayPresses(lifetime);
  document.body.innerHTML = '<button><i></i></button><p><b></b></p>';
  const press = (place: string, detail: number) =>
    document
      .querySelector(place)
      ?.dispatchEvent(new MouseEvent('mousedown', { detail, bubbles: true, cancelable: true }));

  // The first was in another page.
  expect(press('p', 2)).toBe(false);
  expect([press('i', 1), press('button', 2), press('p', 2), press('p', 3)]).toEqual([
    true,
    true,
    false,
    false,
  ]);
  // A word is selected by it, also where the text was drawn anew meanwhile.
  expect([press('p', 1), press('b', 2), press('p', 3)]).toEqual([true, true, true]);
  lifetime.dispose();
});
