import { expect, it } from 'vitest';
import { parseInternalTabUrl } from './internal-documents.ts';

it.each([
  ['ORVANTA://preferences/appearance/', 'preferences orvanta://preferences/appearance Appearance'],
  ['orvanta://preferences/toString', 'preferences orvanta://preferences Preferences'],
  [
    'orvanta://preferences?section=account',
    'preferences orvanta://preferences?section=account Account access',
  ],
  ['orvanta://preferences?section=voice', 'preferences orvanta://preferences?section=voice Preferences'],
  ['orvanta://preferences/agents?section=account', 'preferences orvanta://preferences/agents Agents'],
  ['orvanta://preferences/history', 'history orvanta://history History'],
  ['orvanta://downloads/old?x#y', 'downloads orvanta://downloads Downloads'],
  ['orvanta://preferences/passwords/', 'preferences orvanta://preferences/passwords Password Manager'],
  ['orvanta://agents/builder/%20a%2Fb/', 'preferences orvanta://agents/builder/a%2Fb Agent Builder'],
])('%s opens in its tab, under its address and title', (address, expected) => {
  const { id = '', displayUrl, title } = parseInternalTabUrl(address) ?? {};
  expect(`${id.slice('__orvanta_'.length, -2)} ${displayUrl} ${title}`).toBe(expected);
});

it.each([
  'https://history',
  'orvanta://Preferences',
  'orvanta://preferences:8/passwords',
  'orvanta://agents/builder/%20',
  'orvanta://agents/builder/a/b',
  'orvanta://agents/builder/%E0%A4%A',
  'orvanta://agents/orvanta.research',
])('%s names no internal document', (address) => {
  expect(parseInternalTabUrl(address)).toBeUndefined();
});
