import { expect, test } from 'vitest';

import { siteName } from './site-name.ts';

test.each([
  ['https://www.example.com/', 'example'],
  ['https://docs.example.com/', 'example'],
  ['https://bbc.co.uk/', 'bbc'],
  ['https://www.shop.com.au/', 'shop'],
  ['https://www.gov.uk/', 'gov'],
  ['https://ada.github.io/', 'ada'],
  ['https://notes.ada.workers.dev/', 'notes'],
  ['https://github.io/', 'github'],
  ['https://wiki.corp/', 'wiki'],
  ['http://localhost:3000/', 'localhost'],
  ['http://192.168.1.10/', '192.168.1.10'],
])('%s is called %s', (address, name) => {
  expect(siteName(new URL(address))).toBe(name);
});
