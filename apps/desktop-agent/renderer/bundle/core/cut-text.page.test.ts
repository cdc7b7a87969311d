import { afterEach, expect, test, vi } from 'vitest';

import { tellOfCutText } from './cut-text.ts';

let stop = () => {};
afterEach(() => stop());

test('a text that a field cuts is not lost without a word', () => {
  const tell = vi.fn();
  stop = tellOfCutText(document, tell);
  document.body.innerHTML = '<input maxlength="8" value="Hello">';
  const field = document.querySelector('input') as HTMLInputElement;
  const paste = (data: string) =>
    field.dispatchEvent(new InputEvent('beforeinput', { bubbles: true, inputType: 'insertFromPaste', data }));
  field.setSelectionRange(5, 5);
  paste(' Jo');
  expect(tell).not.toHaveBeenCalled();
  paste(' Anna');
  expect(tell).toHaveBeenCalledWith('This field takes 8 characters at most. The rest was left out.');
});
