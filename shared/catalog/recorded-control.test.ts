import { expect, test } from 'vitest';

import { isFinalRecordedAction, sanitizeRecordedControl } from './recorded-control.ts';

test('keeps what a control is, and nothing that was typed', () => {
  const recorded = {
    tag: ' INPUT ',
    inputType: 'Pass_word!',
    autocomplete: ' Current-Password ',
    required: 'required',
    submit: 0,
    value: 'secret',
    formMethod: 'POST1',
    formAction: 'https://EXAMPLE.com',
  };
  expect(sanitizeRecordedControl(recorded)).toStrictEqual({
    tag: 'input',
    inputType: 'password',
    autocomplete: 'Current-Password',
    required: true,
    formMethod: 'post',
    formAction: 'https://example.com/',
  });
  for (const nothing of [null, [], 'input', {}, { formAction: 'javascript:void 0' }]) {
    expect(sanitizeRecordedControl(nothing)).toBeNull();
  }
});

test.each<[boolean, unknown]>([
  [true, { action: 'click', control: { submit: true } }],
  [true, { action: 'check', control: { submit: true, formMethod: 'put' } }],
  [true, { action: 'press', control: { inputType: 'SUBMIT', formMethod: 'post' } }],
  [true, { action: 'press', key: 'Control+Enter', control: { submit: true } }],
  [false, { action: 'press', key: 'Tab', control: { submit: true } }],
  [false, { action: 'click', control: { submit: true, formMethod: 'GET' } }],
  [false, { action: 'click', control: { submit: 'true' } }],
  [false, { action: 'click', control: { tag: 'button', inputType: 'submit' } }],
  [false, { action: 'fill', control: { submit: true } }],
  [false, undefined],
])('says %s to whether %j sent a form off', (isFinal, step) => {
  expect(isFinalRecordedAction(step)).toBe(isFinal);
});
