import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createSiteUrlConfig } from './site-url-config.ts';

const NOW = 1_000_000;
const config = createSiteUrlConfig(() => undefined);

beforeEach(() => {
  vi.useFakeTimers({ now: NOW });
});
afterEach(() => {
  vi.useRealTimers();
});

function answering(payload: unknown, ok = true) {
  return vi.fn(async () => Response.json(payload, { status: ok ? 200 : 503 }));
}

test('takes only secure addresses on each destination’s own host', () => {
  const table = config.apply(
    {},
    {
      expiresAt: NOW + 1,
      siteUrls: {
        gmailInbox: 'https://mail.google.com/mail/u/0',
        googleWorkspaceAdminUsers: 'https://admin.google.com/ac/users',
        driveHome: 'https://drive.google.com:8443/',
        docsHome: 'http://docs.google.com/',
        slackHome: 'https://app.slack.com.example.com/',
        stripeHome: 'https://me@dashboard.stripe.com/',
        somewhereElse: 'https://example.com/',
      },
    },
  );
  expect({ ...table }).toEqual({
    gmailInbox: 'https://mail.google.com/mail/u/0',
    googleWorkspaceAdmin: 'https://admin.google.com/ac/users',
  });
});

test('an address stops being given the moment it expires', () => {
  const siteUrls = { driveHome: 'https://drive.google.com/' };
  const table = config.apply({}, { expiresAt: NOW + 1_000, siteUrls });
  expect(config.resolve(table, 'driveHome')).toBe('https://drive.google.com/');
  vi.setSystemTime(NOW + 1_000);
  expect(() => config.resolve(table, 'driveHome')).toThrow(
    expect.objectContaining({
      code: 'PRODUCT_POLICY_UNAVAILABLE',
      message: 'Refresh navigation settings before continuing.',
    }),
  );
  expect(config.resolve(table, 'https://example.com/')).toBe('https://example.com/');
  expect(config.apply(table, { expiresAt: NOW, siteUrls })).toEqual({});
});

test('two loads at once ask once, and the table then keeps itself fresh', async () => {
  const table = {};
  const request = answering({
    expiresAt: NOW + 600_000,
    siteUrls: { driveHome: 'https://drive.google.com/' },
  });
  await Promise.all([config.load(table, request), config.load(table, request)]);
  expect(request).toHaveBeenCalledTimes(1);
  expect(table).toHaveProperty('driveHome');
  await vi.advanceTimersByTimeAsync(60_000);
  expect(request).toHaveBeenCalledTimes(2);
});

test('while the service does not answer the table is empty and asks every five seconds', async () => {
  const table = config.apply(
    {},
    { expiresAt: NOW + 9_000, siteUrls: { driveHome: 'https://drive.google.com/' } },
  );
  const request = answering({ siteUrls: {} }, false);
  await config.load(table, request);
  expect(table).toEqual({});
  await vi.advanceTimersByTimeAsync(5_000);
  expect(request).toHaveBeenCalledTimes(2);
});
