import { expect, it } from 'vitest';
import {
  preferencesDocumentTitle,
  preferencesDocumentUrl,
  readInternalDocument,
} from './internal-document.ts';

it('knows the address and title of every page of the preferences', () => {
  expect(
    [
      ['preferences', 'account'],
      ['agents', 'account'],
      ['history'],
      ['downloads'],
      ['elsewhere'],
      ['toString'],
    ].map(([route, section]) => [
      preferencesDocumentUrl(route, section),
      preferencesDocumentTitle(route, section),
    ]),
  ).toEqual([
    ['orvanta://preferences?section=account', 'Account access'],
    ['orvanta://preferences/agents', 'Agents'],
    ['orvanta://history', 'History'],
    ['orvanta://downloads', 'Downloads'],
    ['orvanta://preferences', 'Preferences'],
    ['orvanta://preferences', 'Preferences'],
  ]);
});

it('reads from the address which document the page is', () => {
  expect(readInternalDocument('?orvanta-document=preferences&route=history')).toMatchObject({
    isInternal: true,
    route: 'history',
  });
  expect(readInternalDocument('?orvanta-document=other&route=nowhere')).toMatchObject({
    isInternal: false,
    route: 'preferences',
    section: 'preferences',
  });
});
