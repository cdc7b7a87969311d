import fs, { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import { onDamage } from '#common/storage/damage-reports.ts';
import { codedError } from '#shared/coded-error.ts';
import { createUiPreferenceStore } from './ui-preference-store.ts';

let folder: string;
let file: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvan-preferences-'));
  file = join(folder, 'ui-preferences.json');
});
afterEach(() => rmSync(folder, { recursive: true }));

const open = () =>
  createUiPreferenceStore(file, {
    allowedStringKeys: ['themeMode', 'sidebarWidth', 'browserAssistantOpen'],
    allowedBooleanKeys: ['dictationEnabled'],
  });
const stored = () => JSON.parse(readFileSync(file, 'utf8'));

test('keeps what was set, for the owner alone', () => {
  const store = open();
  expect(store.getString('themeMode')).toBeNull();
  expect(store.getBoolean('dictationEnabled', true)).toBe(true);
  expect(store.setString('themeMode', 'dark')).toBe(true);
  expect(store.setBoolean('dictationEnabled', 'yes')).toBe(true);
  expect(open().read()).toEqual({ themeMode: 'dark', dictationEnabled: false });
  expect(stored()).toEqual({ version: 1, values: { themeMode: 'dark', dictationEnabled: false } });
  expect(statSync(file).mode & 0o777).toBe(0o600);
  expect(readdirSync(folder)).toEqual(['ui-preferences.json', 'ui-preferences.json.copy']);
});

test('cuts long texts, but refuses those that would be worth nothing then', () => {
  const store = open();
  expect(store.setString('sidebarWidth', '9'.repeat(200))).toBe(true);
  expect(store.getString('sidebarWidth')).toHaveLength(120);
  expect(store.setString('browserAssistantOpen', 'x'.repeat(100_001))).toBe(false);
  expect(store.setString('unknown', 'x')).toBe(false);
  expect(store.read()).toEqual({ sidebarWidth: '9'.repeat(120) });
});

test('writes all of a patch or nothing', () => {
  const store = open();
  expect(store.setStrings({ themeMode: 'dark', sidebarWidth: 7 })).toBe(false);
  expect(store.setBooleans({ dictationEnabled: 'true' })).toBe(false);
  expect(readdirSync(folder)).toEqual([]);
  expect(store.setStrings({ themeMode: 'dark', sidebarWidth: '7' })).toBe(true);
  expect(store.read()).toEqual({ themeMode: 'dark', sidebarWidth: '7' });
});

test('migrates the old form and keeps a copy of it', () => {
  const old = '{"themeMode":"dark","dictationEnabled":"true","gone":"x"}';
  writeFileSync(file, old);
  const store = open();
  expect(store.read()).toEqual({ themeMode: 'dark', dictationEnabled: true });
  writeFileSync(file, '{"themeMode":"light"}');
  store.setString('sidebarWidth', '240');
  expect(stored()).toEqual({ version: 1, values: { themeMode: 'light', sidebarWidth: '240' } });
  expect(readFileSync(`${file}.backup-v0-to-v1`, 'utf8')).toBe(old);
});

test.each(['{"version":1,', 'null', '[]', '{"version":1,"values":[]}'])(
  'sets %s aside and says so once',
  (damaged) => {
    const heard = vi.fn();
    onDamage(heard);
    writeFileSync(file, damaged);
    expect(open().read()).toEqual({});
    expect(open().read()).toEqual({});
    expect(heard.mock.calls).toEqual([['settings']]);
    expect(readdirSync(folder)).toEqual([expect.stringMatching(/^ui-preferences\.json\.corrupt-\d+$/)]);
  },
);

test('damage costs no choice that was saved', () => {
  open().setString('themeMode', 'dark');
  writeFileSync(file, '');
  expect(open().read()).toEqual({ themeMode: 'dark' });
});

test('what holds after damage holds for good', () => {
  writeFileSync(file, '{"version":1,');
  const keys = { allowedStringKeys: ['onboardingState'], afterDamage: { onboardingState: 'completed' } };
  for (const store of [createUiPreferenceStore(file, keys), createUiPreferenceStore(file, keys)])
    expect(store.getString('onboardingState')).toBe('completed');
});

test('what nobody says is unsaved holds on a full disk, and is written once there is room', () => {
  vi.useFakeTimers();
  const full = vi.spyOn(fs, 'fsyncSync').mockImplementation(() => {
    throw codedError('ENOSPC', 'write');
  });
  syncBuiltinESMExports();
  const store = open();
  expect(store.setString('sidebarWidth', '240')).toBe(true);
  expect(() => store.setString('themeMode', 'dark')).toThrow('write');
  vi.advanceTimersByTime(20_000);
  expect([store.read(), open().read()]).toEqual([{ sidebarWidth: '240' }, {}]);

  full.mockRestore();
  syncBuiltinESMExports();
  vi.advanceTimersByTime(10_000);
  vi.useRealTimers();
  expect(open().read()).toEqual({ sidebarWidth: '240' });
});

test('leaves the file of a newer version alone', () => {
  writeFileSync(file, '{"version":2}');
  const refused = 'UI preference store version 2 is newer than supported version 1.';
  expect(() => open().getString('themeMode')).toThrow(refused);
  expect(() => open().setString('themeMode', 'dark')).toThrow(refused);
  expect(readFileSync(file, 'utf8')).toBe('{"version":2}');
});

test('a file where its folder should be is a failure, not an empty profile', () => {
  writeFileSync(join(folder, 'data'), '');
  const store = createUiPreferenceStore(join(folder, 'data/ui-preferences.json'), {
    allowedStringKeys: ['themeMode'],
  });
  expect(() => store.read()).toThrow();
  expect(() => store.setString('themeMode', 'dark')).toThrow();
  expect(readdirSync(folder)).toEqual(['data']);
});
