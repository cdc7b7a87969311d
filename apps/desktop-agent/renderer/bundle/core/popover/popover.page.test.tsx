import { render } from 'preact';
import { act } from 'preact/test-utils';
import { expect, test, vi } from 'vitest';

import { Popover } from './popover.tsx';

test('a popover outlives the return of the keyboard to the window, but not a focus elsewhere', async () => {
  const place = document.createElement('main');
  document.body.replaceChildren(place);
  const onDismiss = vi.fn();
  const page = (open: boolean) => (
    <>
      <button type="button" id="before" />
      <button type="button" id="other" />
      <Popover open={open} anchor={null} onDismiss={onDismiss} />
    </>
  );
  await act(() => render(page(false), place));
  const before = document.getElementById('before');
  before?.focus();
  await act(() => render(page(true), place));

  before?.dispatchEvent(new FocusEvent('focusin', { bubbles: true, composed: true }));
  expect(onDismiss).not.toHaveBeenCalled();
  document.getElementById('other')?.focus();
  expect(onDismiss).toHaveBeenCalledWith('outside');
  await act(() => render(null, place));
});
