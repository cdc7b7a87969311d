/*
 * Checks which addresses and titles count as a sign-in, and which service is named for them.
 */
import { expect, test } from 'vitest';

import { authenticationServiceForBrowserUrl, browserPageLooksLikeAuthentication } from './sign-in-pages.ts';

// The word has to end at a separator, so "/logins" is none, and "Blog in" fails at the word
// boundary.
test.each([
  ['https://accounts.example.com/', '', true],
  ['https://example.com/users/sign_in?next=/', '', true],
  ['https://example.com/#login=1', '', true],
  ['https://example.com/', 'Log in to Example', true],
  ['about:blank', '', true],
  ['https://authors.example.com/', '', false],
  ['https://example.com/blog-index', 'Blog in pictures', false],
  ['https://example.com/logins', '', false],
])('%s titled "%s" is a sign-in: %s', (url, title, expected) => {
  expect(browserPageLooksLikeAuthentication(url, title)).toBe(expected);
});

// The service's domain must end the host name and start at a dot or at its beginning.
test.each([
  ['https://accounts.google.com/', 'Google'],
  ['https://login.microsoftonline.com/', 'Microsoft'],
  ['https://notgoogle.com/', 'the site'],
  ['https://google.com.example.org/', 'the site'],
])('%s signs in to %s', (url, service) => {
  expect(authenticationServiceForBrowserUrl(url)).toBe(service);
});
