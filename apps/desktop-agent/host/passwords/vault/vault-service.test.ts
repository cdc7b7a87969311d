import { expect, test, vi } from 'vitest';

import type { VaultAnswer } from '#shared/passwords/vault.ts';
import { parsePasswordCsv } from '../import/csv-file.ts';
import type { WebsitePasswordRecord } from '../records.ts';
import { login, openTestRecords } from '../testing/open-test-records.ts';
import { createPasswordVaultService } from './vault-service.ts';

const SITE = 'https://a.test';

function open(...list: readonly WebsitePasswordRecord[]) {
  const records = openTestRecords(...list);
  const world = { now: 1_000, isCurrent: true, exported: '' };
  const authorize = vi.fn(async () => true);
  const confirm = vi.fn(async (_message: string, _detail: string) => true);
  const copy = vi.fn(async (_secret: string) => ({ ok: true }) as const);
  const call = createPasswordVaultService({
    profileId: 'ada',
    records,
    current: () => world.isCurrent,
    authorize,
    confirm,
    copy,
    exportFile: async (text): Promise<VaultAnswer> => {
      world.exported = text;
      return { ok: true };
    },
    settings: vi.fn(),
    setAutofill: vi.fn(),
    importChrome: vi.fn(),
    importCsv: vi.fn(),
    now: () => world.now,
  });
  return { records, world, authorize, confirm, copy, call };
}

const ada = { origin: SITE, username: 'ada' };

test('lists everything but the passwords', async () => {
  const { call } = open(login('ada'), { origin: SITE, neverSave: true });
  expect(await call('list')).toEqual({
    ok: true,
    records: [
      { ...ada, neverSave: false },
      { origin: SITE, neverSave: true },
    ],
  });
});

test('the owner confirms every secret, and reveals only once a minute', async () => {
  const { call, world, authorize, copy } = open(login('ada', 'secret'));
  expect(await call('reveal', ada)).toEqual({ ok: true, password: 'secret' });
  world.now += 59_000;
  await call('reveal', ada);
  expect(authorize).toHaveBeenCalledTimes(1);
  expect(await call('copy', { ...ada, field: 'password' })).toEqual({ ok: true });
  expect(copy).toHaveBeenCalledWith('secret');
  expect(authorize).toHaveBeenCalledTimes(2);
  world.now += 1_000;
  authorize.mockResolvedValue(false);
  expect(await call('reveal', ada)).toMatchObject({ ok: false, error: expect.stringContaining('canceled') });
});

test('a second action does not wait for the first, and nothing answers a page that is gone', async () => {
  const { call, world, authorize } = open(login('ada'));
  const [, second] = await Promise.all([call('reveal', ada), call('copy', ada)]);
  expect(second).toEqual({ ok: false, error: 'Finish the current password action first.' });
  expect(authorize).toHaveBeenCalledOnce();
  authorize.mockImplementation(async () => {
    world.isCurrent = false;
    return true;
  });
  expect(await call('copy', ada)).toMatchObject({ ok: false });
  expect(await call('list')).toMatchObject({ ok: false, error: expect.stringContaining('no longer active') });
});

test('a full profile takes another password for an account it has, and no new account', async () => {
  const others = Array.from({ length: 4_999 }, (_, index) => login(`user ${index}`));
  const { call, confirm, records } = open(login('ada'), ...others);
  expect(await call('save', { ...ada, password: 'new' })).toEqual({ ok: true });
  expect(confirm).toHaveBeenCalledWith('Replace saved password?', `ada · ${SITE}`);
  expect(records.list.at(-1)).toMatchObject({ ...ada, password: 'new', createdAt: 1, updatedAt: 1_000 });
  expect(await call('save', { origin: SITE, username: 'new', password: 'x' })).toMatchObject({
    error: 'This profile has reached its password limit.',
  });
  expect(records.list).toHaveLength(5_000);
});

test('a new name may take another account’s place, with the person’s consent', async () => {
  const { call, confirm, records } = open(login('ada', '1'), login('bob', '2'));
  const rename = () => call('rename', { origin: SITE, previousUsername: 'ada', username: 'bob' });
  confirm.mockImplementation(async (question) => !question.startsWith('Replace another'));
  expect(await rename()).toEqual({ ok: false, canceled: true });
  expect(records.list).toHaveLength(2);
  confirm.mockResolvedValue(true);
  expect(await rename()).toEqual({ ok: true });
  expect(records.list).toMatchObject([{ username: 'bob', password: '1' }]);
});

test.each([
  ['save', { ...ada, password: 'mine' }],
  ['rename', { origin: SITE, username: 'eve', previousUsername: 'ada' }],
])('%s leaves an account alone that changed after the person was asked', async (action, input) => {
  const { call, records } = open(login('ada'));
  const changed = [login('ada', 'changed by a website')];
  records.meanwhile = () => {
    records.list = changed;
  };
  expect(await call(action, input)).toEqual({
    ok: false,
    error: 'The saved account changed. Review it and try again.',
  });
  expect(records.list).toBe(changed);
});

test('deletes exactly what was selected', async () => {
  const draft = { ...login('ada'), generatedDraft: true as const, draftId: 'd' };
  const never = { origin: SITE, neverSave: true as const };
  const { call, confirm, records } = open(login('ada'), draft, login('bob'), never);
  const selected = [{ ...ada, neverSave: false }, { ...ada, draftId: 'd' }, ada];
  expect(await call('delete-many', { records: selected })).toEqual({ ok: true, deleted: 2 });
  expect(confirm.mock.calls[0]?.[0]).toBe('Delete 2 saved passwords?');
  expect(records.list).toEqual([login('bob'), never]);
  expect(await call('delete-many', { records: [{ ...ada, origin: `${SITE}/x` }] })).toMatchObject({
    ok: false,
  });
});

test('finds the accounts that share a password', async () => {
  const draft = { ...login('d', '1'), generatedDraft: true as const, draftId: 'd' };
  const { call } = open(login('a', '1'), login('b', '2'), login('c', '1'), draft);
  const group = ['a', 'c'].map((username) => ({ origin: SITE, username }));
  expect(await call('checkup')).toEqual({ ok: true, groups: [group] });
});

test('what is exported can be imported again unchanged', async () => {
  const logins = [login('a "b", c', 'x\n"y",'), login('ada', ' ', 'https://b.test:8443')];
  const { call, world } = open(...logins, { origin: SITE, neverSave: true });
  expect(await call('export')).toEqual({ ok: true });
  expect(parsePasswordCsv(world.exported)).toEqual(
    logins.map(({ origin, username, password }) => ({ origin, username, password })),
  );
});
