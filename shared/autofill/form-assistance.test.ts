import { expect, test } from 'vitest';

import { formAssistancePatch, formAssistanceSettings, websitePasswordPolicy } from './form-assistance.ts';

const untouched = {
  enabled: true,
  formFilling: true,
  savedPasswordFilling: true,
  documentUploads: true,
  autoSignIn: false,
};

test.each([
  [{}, untouched],
  [
    { passwordAutofillEnabled: 'false', automaticSignInEnabled: 'true' },
    { ...untouched, savedPasswordFilling: false, autoSignIn: true },
  ],
  [{ formAssistanceEnabled: null }, untouched],
])('%j is stored for %j', (stored, settings) => {
  expect(formAssistanceSettings(stored)).toEqual(settings);
});

test('takes only known settings that are on or off', () => {
  expect(formAssistancePatch({ autoSignIn: true, enabled: false })).toEqual({
    automaticSignInEnabled: true,
    formAssistanceEnabled: false,
  });
  for (const wrong of [null, [], {}, { enabled: 'false' }, { formAutofillEnabled: true }, { toString: true }])
    expect(() => formAssistancePatch(wrong)).toThrow('Invalid form assistance preferences.');
});

test.each([
  [{}, true, [true, false, true]],
  [{ automaticSignInEnabled: true, passwordManagerIntroductionSeen: true }, true, [true, true, false]],
  [{ automaticSignInEnabled: true, passwordAutofillEnabled: false }, true, [false, false, false]],
  [{ formAssistanceEnabled: false }, true, [false, false, false]],
  [{ automaticSignInEnabled: true }, false, [false, false, false]],
])('with %j stored and the Password Manager there: %s, it may %j', (stored, available, policy) => {
  const { enabled, autoSignIn, offerSetup } = websitePasswordPolicy(stored, available);
  expect([enabled, autoSignIn, offerSetup]).toEqual(policy);
});
