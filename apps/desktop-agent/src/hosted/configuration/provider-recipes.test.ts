import { expect, test } from 'vitest';

import type { JsonRecord } from '#shared/checks.ts';
import { createSigner, newSigningKey } from '../../../../../services/hosted/configuration/signing.ts';
import { validateProviderRecipes } from './provider-recipes.ts';

const { sign, publicKey } = createSigner(newSigningKey());

const sound = {
  id: 'Mail.Read',
  provider: 'mail',
  version: '2',
  domains: ['www.Mail.example'],
  steps: [{ op: 'goto', url: 'https://inbox.mail.example/today', note: 'dropped' }],
  risk: 'read_only',
  provenance: { source: 'orvan_reviewed', publishedAt: '2026-02-01T10:00:00.5Z' },
  runtimeCompatibility: { min: 'desktop-1.3.1' },
};

const signed = (changes: JsonRecord = {}) => {
  const recipe = { ...sound, ...changes };
  return { ...recipe, signature: sign(recipe) };
};
const validate = (...recipes: unknown[]) => validateProviderRecipes(recipes, publicKey, 'desktop-1.10.0');

test('a signed recipe is brought into one form', () => {
  const steps = [
    { op: 'click_text', text: ' Next ', url: 'https://elsewhere.example/', milliseconds: 100 },
    { op: 'wait', milliseconds: 9000 },
  ];
  expect(validate(signed(), signed({ id: 'next', risk: 'state_change', steps }))).toMatchObject([
    {
      id: 'mail.read',
      version: 2,
      domains: ['mail.example'],
      steps: [{ op: 'goto', purpose: '', url: 'https://inbox.mail.example/today' }],
    },
    {
      steps: [
        { op: 'click_text', purpose: '', url: '', text: 'Next', milliseconds: 250 },
        { op: 'wait', purpose: '', milliseconds: 5000 },
      ],
    },
  ]);
  expect(validateProviderRecipes(undefined, '', '')).toEqual([]);
});

const CONTRACT = 'Provider recipe contract is invalid.';
const NAVIGATION = 'Provider recipe navigation is outside its declared domains.';
const goto = (url: string) => ({ steps: [{ op: 'goto', url }] });

test.each<[string, JsonRecord, string]>([
  ['a name that is taken', { id: 'mail!.read' }, CONTRACT],
  ['no domain', { id: 'a', domains: [], steps: [{ op: 'wait' }] }, CONTRACT],
  ['nine steps', { id: 'a', steps: Array(9).fill({ op: 'wait' }) }, CONTRACT],
  ['more risk than it says', { id: 'a', steps: [{ op: 'fill_label' }], risk: 'navigation' }, CONTRACT],
  ['another origin', { id: 'a', provenance: { source: 'user' } }, CONTRACT],
  ['a need for a newer runtime', { id: 'a', runtimeCompatibility: { min: '1.11.0' } }, CONTRACT],
  ['an unknown operation', { steps: [{ op: 'run_script' }] }, 'Provider recipe operation is not allowed.'],
  ['a way out', goto('https://notmail.example/'), NAVIGATION],
  ['an open line', goto('http://mail.example/'), NAVIGATION],
  ['no number', { steps: [{ op: 'wait', milliseconds: 'long' }] }, 'Provider recipe number is invalid.'],
])('one recipe with %s refuses the list', (_, changes, message) => {
  expect(() => validate(signed(), signed(changes))).toThrow(message);
});

test('nothing is accepted that the service did not sign', () => {
  const message = 'Provider recipe signature is invalid.';
  expect(() => validate(signed(), { ...signed(), risk: 'navigation' })).toThrow(message);
  expect(() => validate(sound)).toThrow(message);
  expect(() => validateProviderRecipes([signed()], '', '')).toThrow('require a pinned signing key');
});
