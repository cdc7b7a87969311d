import { expect, test } from 'vitest';

import type { FieldState } from '../targets/field-state.ts';
import { commitmentSubject, describeUnnamed, filledFields } from './commitment.ts';

const MAILS = `- list [ref=e1]:
  - listitem [ref=e2]:
    - generic [ref=e3]: Damara
    - generic [ref=e4]:
      - /unnamed: i.icon.trash
    - generic [ref=e5]:
      - /unnamed: i
  - listitem [ref=e6]: Ben
- generic [ref=e7]:
  - /unnamed: i.icon.trash`;

test.each([
  ['e4', 'the icon “trash” of “Damara”'],
  ['e5', null],
  ['e7', null],
])('the icon %s is told as %s', (reference, expected) => {
  expect(describeUnnamed(MAILS, reference)).toBe(expected);
});

test('a field without a name is not called by the letter that it holds', () => {
  const seen = {
    url: 'https://mail.example/',
    snapshot:
      '- textbox "To" [ref=e1]: Anna\n- textbox [ref=e2]: My dear Anna, thank you\n- textbox [ref=e3]: "500.00"',
    fieldState: [
      { target: 'e1', value: 'Anna' },
      { target: 'e2', value: 'My dear Anna,\nthank you' },
      { target: 'e3', value: '500.00', displayText: 'Donation: € 5.00' },
    ] as unknown as FieldState,
    ...{ forms: [], frames: {} },
  };
  const asStep = (step: object) => step as Parameters<typeof commitmentSubject>[0];
  const press = asStep({ proposal: { tool: 'browser_click' }, args: { target: 'e1', text: 'Send' } });
  expect(filledFields(press, seen)).toEqual([
    { label: 'To', value: 'Anna' },
    { label: 'Field', value: 'My dear Anna,\nthank you' },
    // The page's words stand in no value's place.
    { label: 'Donation: € 5.00', value: '500.00' },
  ]);
  const type = asStep({ proposal: { tool: 'browser_type' }, args: { target: 'e2', text: 'Bye' } });
  expect(commitmentSubject(type, seen).what).toBe('Type “Bye” into a textbox without a name');
  const long = asStep({ proposal: { tool: 'browser_type' }, args: { target: 'e2', text: 'x'.repeat(2001) } });
  expect(filledFields(long, seen)[1]?.value).toMatch(/x… \(and more\)$/);
  const fillIn = {
    proposal: { tool: 'browser_fill_form' },
    args: { fields: [{ target: 'e1', value: 'Ben' }] },
  };
  expect([filledFields(type, seen)[1], filledFields(asStep(fillIn), seen)[0]]).toEqual([
    { label: 'Field', value: 'Bye' },
    { label: 'To', value: 'Ben' },
  ]);
});

test('a key is for the form that has the focus, whatever the page writes beside it', () => {
  const seen = {
    url: 'https://shop.example/',
    snapshot:
      '- main [ref=e1]:\n  - button "Pay" [active] [ref=e2]\n  - generic [ref=e3]: Thank you [active]',
    forms: [{ references: ['e2'], text: null, unseen: '', action: 'https://bank.example/pay' }],
    ...{ fieldState: [], frames: {} },
  };
  const press: object = { proposal: { tool: 'browser_press_key' }, args: { key: 'Enter' } };
  const { where } = commitmentSubject(press as Parameters<typeof commitmentSubject>[0], seen);
  expect(where).toBe('bank.example');
});
