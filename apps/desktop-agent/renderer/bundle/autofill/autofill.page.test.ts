import { h, render } from 'preact';
import { act } from 'preact/test-utils';
import { expect, test, vi } from 'vitest';
import { type FormAssistanceSettings, formAssistanceSettings } from '#shared/autofill/form-assistance.ts';
import { type PersonalDetails, personalDetailsOf } from '#shared/autofill/personal-details-fields.ts';
import { AutofillSignInPanel } from './autofill-sign-in-panel.tsx';

/** The panel with a host that keeps what it is told. */
async function open(details: Partial<PersonalDetails> = {}) {
  let settings = formAssistanceSettings();
  const savePersonalDetails = vi.fn(async (given: PersonalDetails) => given);
  vi.stubGlobal('orvanBrowser', {
    getFormAssistance: async () => settings,
    updateFormAssistance: async (patch: Partial<FormAssistanceSettings>) => {
      settings = { ...settings, ...patch };
      return settings;
    },
    getPersonalDetails: async () => ({ ...personalDetailsOf(() => ''), ...details }),
    savePersonalDetails,
  });
  const place = document.createElement('main');
  document.body.replaceChildren(place);
  await act(() => render(h(AutofillSignInPanel, { renderHeader: (control) => control }), place));
  await vi.waitFor(() => expect(named('Fill forms')).toBeTruthy());
  return { savePersonalDetails };
}

const named = (label: string) =>
  [...document.querySelectorAll('input')].find(
    (input) => input.getAttribute('aria-label') === label,
  ) as HTMLInputElement;
const field = (label: string) =>
  [...document.querySelectorAll('label')].find(({ textContent }) => textContent === label)?.control as
    | HTMLInputElement
    | undefined;
const press = (text: string) =>
  act(() =>
    [...document.querySelectorAll('button')].find(({ textContent }) => textContent === text)?.click(),
  );

test('the switches count only while the agent is on, and keep their values', async () => {
  await open();
  await act(() => named('Fill saved passwords').click());
  // Everything is disabled until the change is saved.
  await vi.waitFor(() => expect(named('Fill forms').disabled).toBe(false));
  expect(named('Sign in automatically').disabled).toBe(true);
  await act(() => named('Autofill & Sign-in').click());
  await vi.waitFor(() => expect(named('Fill forms').disabled).toBe(true));
  expect(named('Fill forms').checked).toBe(true);
});

test('a stored security code goes when it is no longer wanted, and a refusal keeps what was typed', async () => {
  const { savePersonalDetails } = await open({ cardNumber: '4111111111111111', cardSecurityCode: '123' });
  await press('Manage personal details');
  await vi.waitFor(() => expect(field('Card security code')?.value).toBe('123'));
  expect(field('Date of birth')).toMatchObject({ type: 'password', placeholder: 'YYYY-MM-DD' });
  await act(() => named('Save card security code').click());
  expect(field('Card security code')).toBeUndefined();

  const payments = field('Card number')?.closest('details');
  savePersonalDetails.mockRejectedValueOnce(new Error('Enter a valid card number.'));
  await press('Save personal details');
  await vi.waitFor(() =>
    expect(document.querySelector('[role="alert"]')?.textContent).toBe('Enter a valid card number.'),
  );
  expect(field('Card number')?.value).toBe('4111111111111111');
  // A group that was drawn anew would have closed.
  expect(field('Card number')?.closest('details')).toBe(payments);
  await press('Save personal details');
  await vi.waitFor(() => expect(document.querySelector('[role="status"]')).toBeTruthy());
  expect(savePersonalDetails.mock.lastCall?.[0]).toMatchObject({
    cardNumber: '4111111111111111',
    cardSecurityCode: '',
  });
});

test('what is typed while the details are saved stays, as does what another window has saved', async () => {
  const details: Partial<PersonalDetails> = {};
  const { savePersonalDetails } = await open(details);
  const saving = Promise.withResolvers<PersonalDetails>();
  savePersonalDetails.mockReturnValueOnce(saving.promise);
  await press('Manage personal details');
  await vi.waitFor(() => expect(field('City')).toBeTruthy());
  const write = (text: string) =>
    act(() => {
      Object.assign(field('City') as HTMLInputElement, { value: text });
      field('City')?.dispatchEvent(new InputEvent('input', { bubbles: true }));
    });
  await write('Linz');
  Object.assign(details, { email: 'ada@example.test' });
  await press('Save personal details');
  await write('Linz-Urfahr');
  await vi.waitFor(() => expect(savePersonalDetails).toHaveBeenCalled());
  expect(savePersonalDetails.mock.lastCall?.[0]).toMatchObject({ city: 'Linz', email: 'ada@example.test' });
  saving.resolve(savePersonalDetails.mock.lastCall?.[0] as PersonalDetails);
  const save = () => [...document.querySelectorAll('button')].find(({ type }) => type === 'submit');
  await vi.waitFor(() => expect(save()?.disabled).toBe(false));
  expect(field('City')?.value).toBe('Linz-Urfahr');
});
