import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';

import type { PermissionRequest } from '#shared/turns/execution.ts';
import { buildPermissionKey } from './permission-key.ts';
import { createPermissions, type Permissions } from './permissions.ts';
import { getDomainFromUrl, permissionScopeForPlan } from './plan-scope.ts';
import { permissionCanBeRemembered } from './rememberable.ts';

const DAY_MS = 86_400_000;
const step: PermissionRequest = {
  action: 'connected_provider_action',
  risk: 'state_change',
  domain: 'shop.test',
  scope: 'abc123',
  label: 'Change the order',
};

let rootDir: string;
let now: number;
let permissions: Permissions;

beforeEach(async () => {
  rootDir = await mkdtemp(join(tmpdir(), 'permissions-'));
  now = Date.parse('2026-01-01T00:00:00.000Z');
  permissions = createPermissions(rootDir, () => now);
});

afterEach(() => rm(rootDir, { recursive: true, force: true, maxRetries: 5 }));

const file = () => join(rootDir, 'data/permissions.local.json');

test('leave for one use is good once, however many ask at the same time', async () => {
  await permissions.grantPermission({ ...step, action: 'send_email' }, { consumeOnUse: true });
  const email = { ...step, action: 'send_email' } as const;
  const answers = await Promise.all([1, 2, 3].map(() => permissions.hasPermissionGrant(email)));
  expect(answers).toEqual([true, false, false]);
  expect(await readFile(file(), 'utf8')).not.toContain('send_email');
});

test('leave for one use that a crash kept from being used serves nobody later', async () => {
  const email = { ...step, action: 'send_email' } as const;
  await permissions.grantPermission(email, { consumeOnUse: true });
  expect(await createPermissions(rootDir, () => now).hasPermissionGrant(email)).toBe(false);
});

test('remembered leave holds for the days of the setting at the time it was given', async () => {
  const first = await permissions.grantPermission(step);
  expect(first).toMatchObject({ label: 'Change the order', consumeOnUse: false });
  expect(Date.parse(first.expiresAt)).toBe(now + 365 * DAY_MS);

  expect(await permissions.updatePermissionSettings({ retentionDays: '30' })).toMatchObject({
    retentionDays: 30,
  });
  const other = { ...step, scope: 'other' };
  now += 1;
  await permissions.grantPermission(other);
  expect((await permissions.listPermissionGrants()).map(({ scope }) => scope)).toEqual(['other', 'abc123']);

  now += 30 * DAY_MS;
  expect(await permissions.hasPermissionGrant(other)).toBe(true);
  now += 1;
  expect((await permissions.listPermissionGrants()).map(({ scope }) => scope)).toEqual(['abc123']);
  expect([await permissions.hasPermissionGrant(other), await permissions.hasPermissionGrant(step)]).toEqual([
    false,
    true,
  ]);
});

test.each([
  [{ action: 'send_email', risk: 'state_change' }, false],
  [{ action: 'dynamic_api_code', risk: 'read_only' }, false],
  [{ action: 'connected_provider_action', risk: 'financial' }, false],
  [{ action: 'sandboxed_browser_steps', risk: 'state_change' }, false],
  [{ action: 'sandboxed_browser_steps', risk: 'read_only' }, true],
  [{ action: 'chrome_profile_import', risk: 'state_change' }, true],
] as const)('%o may be remembered: %s', async (permission, may) => {
  expect(permissionCanBeRemembered(permission)).toBe(may);
  const granting = permissions.grantPermission({ ...step, ...permission });
  if (may) await expect(granting).resolves.toMatchObject(permission);
  else await expect(granting).rejects.toThrow('This action requires fresh approval each time.');
});

test('settings keep to what may be chosen, whatever the file says', async () => {
  await expect(permissions.updatePermissionSettings({ retentionDays: 7 })).rejects.toThrow(
    '1, 30, 90, or 365',
  );
  await expect(permissions.updateAnalyticsConsent('yes')).rejects.toThrow('explicitly granted or denied');
  expect(await permissions.updateAnalyticsConsent(false)).toEqual({
    analyticsConsent: 'denied',
    analyticsConsentUpdatedAt: '2026-01-01T00:00:00.000Z',
  });

  const settings = { retentionDays: 7, analyticsConsent: 'maybe', analyticsConsentUpdatedAt: ' ' };
  await mkdir(join(rootDir, 'data'), { recursive: true });
  await writeFile(file(), JSON.stringify({ version: 5, settings, grants: [] }));
  expect(await permissions.getPermissionSettings()).toEqual({
    retentionDays: 365,
    analyticsConsent: 'unset',
    analyticsConsentUpdatedAt: null,
  });
  expect(await permissions.listPermissionGrants()).toEqual([]);
});

test('a key tells steps apart by their words in any script, not by their spacing', () => {
  const keyOf = (scope: string) => buildPermissionKey({ ...step, scope });
  expect(buildPermissionKey({})).toBe('unknown_action:unknown_risk:local:unscoped');
  expect(keyOf(' Send,  the FILE ')).toBe('connected_provider_action:state_change:shop.test:send_the_file');
  expect(keyOf('send the file')).toBe(keyOf('Send,the file'));
  const scopes = ['отправить файл', 'удалить файл', 'file 文件', 'file 文档', 'file', '+', '#'];
  expect(new Set(scopes.map(keyOf)).size).toBe(scopes.length);
  expect(keyOf('Отправить файл')).toBe(keyOf('отправить файл'));
});

test('leave for a browser plan covers exactly its steps', () => {
  const scopeOf = (change: object) =>
    permissionScopeForPlan({
      goal: ' Order ',
      page_url: 'https://shop.test',
      steps: [{ op: 'click', ...change }],
    });
  expect(scopeOf({})).toMatch(/^[0-9a-f]{24}$/);
  expect(scopeOf({ milliseconds: 0, unknown: 'x' })).toBe(scopeOf({}));
  const scopes = [{}, { replace_all: false }, { value: '2' }, { text: '2' }].map(scopeOf);
  expect(new Set(scopes).size).toBe(4);
  expect(permissionScopeForPlan(null)).toBe('c1f1e0121c133b0a492f7aa2');
});

test.each([
  ['https://www.shop.test:8080/a', 'shop.test'],
  ['shop', 'local'],
  [null, 'local'],
])('a step on %s acts on %s', (url, domain) => {
  expect(getDomainFromUrl(url)).toBe(domain);
});
