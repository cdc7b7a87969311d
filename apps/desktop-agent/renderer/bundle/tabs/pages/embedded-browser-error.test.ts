import { expect, test } from 'vitest';

import { embeddedBrowserError } from './embedded-browser-error.ts';

test.each([
  ['net::ERR_NAME_NOT_RESOLVED', 'No internet connection'],
  // Such as a server on this computer.
  ['net::ERR_CONNECTION_REFUSED', expect.stringContaining('This page could not open')],
])('without a network %s is told as %s', (reason, title) => {
  expect(embeddedBrowserError.embeddedBrowserErrorTitle(reason, { online: false })).toEqual(title);
});
