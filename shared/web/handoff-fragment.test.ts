import { expect, test } from 'vitest';

import { withoutHandoffCredential, withoutHandoffCredentialDeep } from './handoff-fragment.ts';

test.each([
  ['https://example.com/#handoff=a.b', 'https://example.com/'],
  ['https://example.com/#tab=my%20plan&handoff=a.b', 'https://example.com/#tab=my+plan'],
  ['https://example.com/?handoff=a.b', 'https://example.com/?handoff=a.b'],
  ['https://example.com/#myhandoff=a.b', 'https://example.com/#myhandoff=a.b'],
  ['https://example.com/#section', 'https://example.com/#section'],
  ['Open https://example.com/#handoff=a.b now', 'Open https://example.com/ now'],
  ['https://example.com/#x=1&handoff=a.b and tell me more', 'https://example.com/#x=1 and tell me more'],
  ['{"url":"https://example.com/#handoff=a.b","n":1}', '{"url":"https://example.com/","n":1}'],
  ['Write handoff=yes into field #3', 'Write handoff=yes into field #3'],
  [null, ''],
])('%s becomes %s', (given, expected) => {
  expect(withoutHandoffCredential(given)).toBe(expected);
});

test('only what held a code is copied', () => {
  const clean = { tabs: ['https://example.com/#top'], count: 1, none: null };
  expect(withoutHandoffCredentialDeep(clean)).toBe(clean);

  const given = { clean, tabs: [{ url: 'https://example.com/#handoff=a.b' }, clean] };
  const before = structuredClone(given);
  const result = withoutHandoffCredentialDeep(given);
  expect(result).toEqual({ clean, tabs: [{ url: 'https://example.com/' }, clean] });
  expect([result.clean, result.tabs[1]]).toEqual([clean, clean]);
  expect(result.clean).toBe(clean);
  expect(result.tabs[1]).toBe(clean);
  expect(given).toEqual(before);
});
