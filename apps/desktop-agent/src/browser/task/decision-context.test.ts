import { expect, test } from 'vitest';

import { textsSince } from './decision-context.ts';

test('what a press has brought about is found on a page of which only the controls are shown', () => {
  const page = (cart: string) => `- heading "Shop" [ref=e2]
- paragraph [ref=e3]: ${cart}
- list [ref=e4]:
  - text: 49 €
  - button "Add to cart" [ref=e5]`;
  const earlier = page('Your cart is empty.');
  expect(textsSince(earlier, page('In the cart is a silver lamp'))).toBe(
    '- paragraph [ref=e3]: In the cart is a silver lamp',
  );
  expect(textsSince(earlier, earlier)).toBe('');
});
