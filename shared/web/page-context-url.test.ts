import { expect, test } from 'vitest';

import { pageContextUrl } from './page-context-url.ts';

test.each([
  ['https://example.com', 'https://example.com/'],
  ['http://ada:secret@example.com/', ''],
  ['file:///home/ada/My%20CV.PDF', 'file:///home/ada/My%20CV.PDF'],
  ['file:///home/ada/notes%2Epdf', 'file:///home/ada/notes%2Epdf'],
  ['file:///home/ada/notes.html', 'file:///home/ada/notes.html'],
  ['file:///home/ada/notes.xhtml', 'file:///home/ada/notes.xhtml'],
  ['file:///home/ada/bad%zz.pdf', ''],
  ['file:///etc/passwd', ''],
  ['file://server/cv.pdf', ''],
  ['orvanta://home', ''],
  ['not an address', ''],
])('a request about %s is about "%s"', (address, expected) => {
  expect(pageContextUrl(address)).toBe(expected);
});
