import { expect, test } from 'vitest';

import { extractInlineExecutionContext, redactInlineExecutionSecrets } from './inline-secrets.ts';
import { extractInlineJiraCredential, resolveAtlassianSiteUrl } from './jira-credential.ts';
import { redactSensitiveText } from './sensitive-text.ts';

const SITE = 'https://acme.atlassian.net';
const GITHUB_TOKEN = `ghp_${'a1B2'.repeat(9)}`;
const JIRA_TOKEN = 'abcd1234'.repeat(3);

test.each([
  ['my github access key: abcdefgh12345678', 'my GitHub access key: [redacted]'],
  ['github access key abcdefgh123', 'github access key abcdefgh123'],
  [`github access key is ${GITHUB_TOKEN}.`, 'GitHub access key: [redacted].'],
  [`push with ${GITHUB_TOKEN.toUpperCase()}!`, 'push with [redacted GitHub token]!'],
  [`Jira token is ${JIRA_TOKEN}, thanks`, 'Jira token is [redacted], thanks'],
  [`Jira token is ${JIRA_TOKEN.slice(5)}`, `Jira token is ${JIRA_TOKEN.slice(5)}`],
  [`use ATATT3x${JIRA_TOKEN}=0A`, 'use [redacted]'],
  [undefined, ''],
])('of %j remains %j', (text, expected) => {
  expect(redactSensitiveText(text)).toBe(expected);
});

test.each([
  ['API key: k3y-for.the_shop=, please', 'API key [redacted], please'],
  ['the access token is Zm9v/YmFyYmF6+cXV4/Zm9vYmFy==', 'the access token [redacted]'],
  ['my api key is abcdefghijkl. Where to?', 'my api key [redacted]. Where to?'],
  ['secret access token = wJalrXUtnFEMI/K7MDENG', 'secret access token [redacted]'],
  [
    'my api key is abcdefghijkl and the access token supersecretvalue',
    'my api key [redacted] and the access token [redacted]',
  ],
  ['API key: authentication', 'API key [redacted]'],
  ['the api key is very-much-private', 'the api key [redacted]'],
  ['bearer token is short', 'bearer token is short'],
])('a labelled secret goes: %j', (text, expected) => {
  expect(redactInlineExecutionSecrets(text)).toBe(expected);
});

test.each([
  'How does API key authentication work?',
  'The access token is automatically refreshed, the bearer token case-sensitive.',
  'See the API token documentation. An API key identifies the caller; GitHub access key requirements differ.',
])('what is said about secrets stays: %s', (text) => {
  expect(redactInlineExecutionSecrets(text)).toBe(text);
  expect(extractInlineExecutionContext(text).credential).toBeNull();
});

test.each([
  ['access token is abc123def456.', { value: 'abc123def456', scheme: 'bearer', headerName: 'authorization' }],
  [
    'api key abc123def456 using X-Shop-Key',
    { value: 'abc123def456', scheme: 'header', headerName: 'x-shop-key' },
  ],
  [
    'api key abc123def456, then api key xyz789xyz789',
    { value: 'xyz789xyz789', scheme: 'unspecified', headerName: null },
  ],
  ['no secret here', null],
])('the credential typed in %j', (message, credential) => {
  expect(extractInlineExecutionContext(message).credential).toEqual(credential);
});

test('an API typed into a message is found by its last encrypted address', () => {
  const message = 'From https://api.shop.test/v1 and HTTP://docs.test with api key abc123def456';
  expect(extractInlineExecutionContext(message)).toMatchObject({
    apiUrl: 'https://api.shop.test/v1',
    urls: ['https://api.shop.test/v1', 'HTTP://docs.test'],
    redactedMessage: 'From https://api.shop.test/v1 and HTTP://docs.test with api key [redacted]',
  });
});

test('a typed Jira credential is taken out of its message', () => {
  const other = JIRA_TOKEN.toUpperCase();
  const message = `jira api token ${other}, no: jira key=${JIRA_TOKEN} of jo@acme.test on https://other.atlassian.net/x`;
  expect(extractInlineJiraCredential({ message, activeBrowserUrl: `${SITE}/browse/A-1` })).toEqual({
    siteUrl: SITE,
    email: 'jo@acme.test',
    apiToken: JIRA_TOKEN,
    redactedMessage:
      'jira api token [redacted], no: jira key=[redacted] of jo@acme.test on https://other.atlassian.net/x',
  });
  expect(extractInlineJiraCredential({ message: 'ask jo@acme.test' })).toBeNull();
});

test.each([
  [`see "${SITE}/x"`, SITE],
  [[[{ siteUrl: '', url: 'https://a.test', url_or_query: SITE }]], SITE],
  [`https://id.atlassian.com/login?continue=${encodeURIComponent(`${SITE}/x`)}`, SITE],
  ['http://acme.atlassian.net', null],
  ['https://acme.atlassian.net.evil.test/', null],
  [null, null],
])('%j leads to the Jira site %s', (candidate, site) => {
  expect(resolveAtlassianSiteUrl(candidate)).toBe(site);
});
