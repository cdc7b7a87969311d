import { expect, test } from 'vitest';

import type { JsonRecord } from '#shared/checks.ts';
import { extractInlineExecutionContext } from '../../turns/redaction/inline-secrets.ts';
import { validateInlineApiConnectionPlan } from '../goals/inline-connection.ts';
import { createRequestHandler } from '../runs/request-handler.ts';
import { resultMessage } from '../runs/results.ts';
import { normalizeProviderRequest, type OneClick } from './provider-request.ts';
import { normalizeEphemeralProviderDefinition, PROVIDERS, providerSession } from './providers.ts';

const credential = {
  scheme: 'bearer',
  value: 't',
  siteUrl: 'https://acme.atlassian.net',
  email: 'a',
  apiToken: 't',
};
const anyPath = normalizeEphemeralProviderDefinition({
  id: 'shop',
  baseUrl: 'https://shop.example',
  pathPrefixes: ['/'],
});
const sessionOf = (id: string) =>
  providerSession(PROVIDERS.find((one) => one.id === id) ?? anyPath, credential);
const post = (path: string, body?: unknown) => ({ method: 'post', path, body });
const SHEET = '/v4/spreadsheets/s';

test.each<[string, unknown, string]>([
  ['shop', [], 'requires an object'],
  ['shop', { method: 'TRACE', path: '/' }, 'method is not allowed'],
  ['shop', { path: 'https://evil.example/' }, 'outside the connected provider'],
  ['shop', { path: '//evil.example/' }, 'outside the connected provider'],
  ['shop', { path: '/\\evil.example/' }, 'changed provider origin'],
  ['shop', { path: '/\t/evil.example/' }, 'changed provider origin'],
  ['jira', { path: '/rest/api/%2e%2e/agile/1.0/board' }, 'path boundary'],
  ['shop', { path: '/', query: { a: {} } }, 'invalid value'],
  [
    'gmail',
    { path: '/gmail/v1/users/me/messages/a:oneClickUnsubscribe?x=1' },
    'unsubscribe operation is invalid',
  ],
  ['google_drive', post('/upload/drive/v3/files'), 'requires multipart upload'],
  [
    'google_drive',
    post(`${SHEET}/values:batchUpdate`, { valueInputOption: 'RAW', data: [] }),
    'actual cell ranges',
  ],
  ['google_drive', post(`${SHEET}:batchUpdate`, { requests: [{}], fields: '*' }), 'unsupported fields'],
  ['google_drive', post(`${SHEET}/values/A1:append`, { values: [[{}]] }), 'actual values array'],
])('%s refuses %j', (id, request, refusal) => {
  expect(() => normalizeProviderRequest(sessionOf(id), request)).toThrow(refusal);
});

test('a request goes to the origin of its path, and only Jira’s searches are posted without being writes', () => {
  const sheet = normalizeProviderRequest(sessionOf('google_drive'), {
    path: `${SHEET}?a=1`,
    query: { r: ['x', 2] },
  });
  expect(sheet.url.href).toBe(`https://sheets.googleapis.com${SHEET}?a=1&r=x&r=2`);
  const writes = (id: string, path: string, body?: string) =>
    normalizeProviderRequest(sessionOf(id), post(path, body)).write;
  expect([
    writes('jira', '/rest/api/3/search/jql/'),
    writes('jira', '/rest/api/2/search'),
    writes('shop', '/rest/api/3/search'),
  ]).toEqual([false, true, true]);
  expect(writes('shop', '/', 'a'.repeat(131_070))).toBe(true);
  expect(() => writes('shop', '/', 'a'.repeat(131_071))).toThrow('too large');
});

test('unsubscriptions keep the order in which they were asked, whichever message is inspected first', async () => {
  const slow = Promise.withResolvers<void>();
  const oneClick: OneClick = {
    sendGmailOneClick: () => Promise.reject(new Error('A preview sends nothing.')),
    async inspectGmailOneClick(messageId) {
      if (messageId === 'slow') await slow.promise;
      return {
        available: messageId !== 'none',
        messageId,
        sender: messageId,
        subject: '',
        destination: 'x',
        fingerprint: 'f',
      };
    },
  };
  const options = { maxRequests: 9, readOnlyBecause: null, oneClick: () => oneClick };
  const { record, onRequest } = createRequestHandler({ ...options, session: sessionOf('gmail') });
  const asked = ['slow', 'none', 'quick'].map((id) =>
    onRequest(post(`/gmail/v1/users/me/messages/${id}:oneClickUnsubscribe`)),
  );
  await expect(asked[1]).rejects.toThrow('no verified one-click');
  slow.resolve();
  await Promise.allSettled(asked);
  expect(record.writes).toMatchObject([{ body: { sender: 'slow' } }, { body: { sender: 'quick' } }]);

  const metadata = { name: 'Doc', mimeType: 'application/vnd.google-apps.document', parents: ['guessed'] };
  const upload = post('/upload/drive/v3/files?uploadType=multipart', {
    metadata,
    contentType: 'text/html',
    content: 'Hi',
  });
  const drive = createRequestHandler({ ...options, session: sessionOf('google_drive') });
  await expect(drive.onRequest(upload)).rejects.toThrow('verified Drive API read');
});

test('a typed API is reached only as the user gave it, with the whole of its secret', () => {
  const typed = extractInlineExecutionContext(
    'Use https://api.shop.example/v2. API key: AbCdEfGh1234/opQr~St+Uv== in x-key',
  );
  expect(typed.redactedMessage).toBe('Use https://api.shop.example/v2. API key [redacted] in x-key');
  const plan = {
    provider_id: '1 Shop',
    base_url: 'https://api.shop.example',
    auth_scheme: 'header',
    auth_header_name: 'X-Key',
    allowed_path_prefixes: ['/v2/'],
  };
  expect(validateInlineApiConnectionPlan(plan, typed)).toMatchObject({
    credential: { value: 'AbCdEfGh1234/opQr~St+Uv==', headerName: 'x-key' },
    providerDefinition: { id: 'api_1_shop' },
  });
  const cases: [JsonRecord, string][] = [
    [{ base_url: 'https://evil.example' }, 'origin was not supplied'],
    [{ auth_scheme: 'bearer' }, 'scheme was not supplied'],
    [{ auth_header_name: 'x-other' }, 'header was not supplied'],
    [{ allowed_path_prefixes: ['/admin/'] }, 'boundary was not supplied'],
    [{ needs_input: true, question: 'Which \u202e address?' }, 'Refresh API setup guidance'],
  ];
  for (const [change, refusal] of cases)
    expect(() => validateInlineApiConnectionPlan({ ...plan, ...change }, typed)).toThrow(refusal);
});

test('a number that was asked for is told, once', () => {
  expect(resultMessage({ message: '12 mails.', total: 12, unreadCount: 2 }, '', true)).toBe(
    '12 mails. Unread Count: 2.',
  );
  expect(resultMessage(undefined, 'Reads the mail.', false)).toBe('Reads the mail.');
});
