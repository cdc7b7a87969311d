import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import { UI_PREFERENCES } from '#shared/app/ui-preferences.ts';
import { HOST_AREAS } from '../../areas.ts';
import { collectPreferenceKeys } from './preference-keys.ts';
import { createUiPreferenceStore, type UiPreferenceStore } from './ui-preference-store.ts';
import { answerPreferenceChannels, createUiPreferences } from './ui-preferences.ts';

const keys = collectPreferenceKeys(HOST_AREAS);
let folder: string;
let store: UiPreferenceStore;
const listeners = { announce: vi.fn(), themeModeChanged: vi.fn(), diagnosticsChanged: vi.fn() };
beforeEach(() => {
  vi.resetAllMocks();
  folder = mkdtempSync(join(tmpdir(), 'orvan-preferences-'));
  store = createUiPreferenceStore(join(folder, 'ui-preferences.json'), {
    allowedStringKeys: Object.keys(UI_PREFERENCES),
    allowedBooleanKeys: Object.keys(keys.switches),
  });
});
afterEach(() => rmSync(folder, { recursive: true }));

const bookmarks = { browserId: 'b', profileId: 'p', kind: 'bookmarks' };
const placement = { version: 1, side: 'left', x: 0, y: 1, width: 400, height: 500 };

test.each([
  ['sidebarPosition', 'top', 'top'],
  ['sidebarPosition', 'right', undefined],
  ['topAppsVisibleSlots', '20', '20'],
  ['topAppsVisibleSlots', '0', undefined],
  ['topAppsVisibleSlots', '21', undefined],
  ['askPanelTransparency', '0', '0'],
  ['askPanelTransparency', '05', undefined],
  ['askPanelTransparency', '51', undefined],
  ['themeMode', ' DARK ', 'dark'],
  ['themeMode', 'sepia', 'system'],
  ['askFloatingPlacement', '', ''],
  ['askFloatingPlacement', JSON.stringify(placement), JSON.stringify(placement)],
  ['askFloatingPlacement', JSON.stringify({ ...placement, x: 1.1 }), undefined],
  [
    'pendingBrowserSetup',
    JSON.stringify([{ ...bookmarks, includePasswords: true, extra: 1 }]),
    JSON.stringify([{ ...bookmarks, includeOpenTabs: false, includePasswords: true }]),
  ],
  ['pendingBrowserSetup', '[{"kind":"email","address":"a@b.c"}]', '[{"kind":"email","address":"a@b.c"}]'],
  ['pendingBrowserSetup', JSON.stringify([{ ...bookmarks, kind: 'history' }]), undefined],
  ['pendingBrowserSetup', JSON.stringify(Array(51).fill(bookmarks)), undefined],
  ['pendingBrowserSetup', 'x', undefined],
  ['contextualGuidanceState', '[]', undefined],
  ['formAssistanceEnabled', 'false', undefined],
  ['toString', 'x', undefined],
])('%s: %s of a page is stored as %s', (key, value, expected) => {
  const handlers = new Map<string, (...args: unknown[]) => unknown>();
  const preferences = createUiPreferences(keys, () => store, listeners);
  answerPreferenceChannels({ answer: (method, handler) => handlers.set(method, handler) }, preferences, '');
  expect(handlers.get('setUiPreference')?.(key, value)).toBe(expected !== undefined);
  expect(handlers.get('getUiPreference')?.(key)).toBe(expected ?? null);
});

test('tells the windows of the choices they share', () => {
  const preferences = createUiPreferences(keys, () => store, listeners);
  preferences.writeUiPreference('sidebarWidth', '240');
  preferences.writeUiPreference('askPanelLayout', 'sideways');
  preferences.writeUiPreference('askPanelLayout', 'floating');
  expect(listeners.announce.mock.calls).toEqual([[{ key: 'askPanelLayout', value: 'floating' }]]);
  preferences.writeUiPreference('themeMode', 'dark');
  preferences.writeSwitch('diagnosticsEnabled', true);
  expect(listeners.announce).toHaveBeenCalledTimes(1);
  expect(listeners.themeModeChanged).toHaveBeenCalledTimes(1);
  expect(listeners.diagnosticsChanged).toHaveBeenCalledTimes(1);
  expect(preferences.getUiPreferences()).toEqual({
    sidebarWidth: '240',
    askPanelLayout: 'floating',
    themeMode: 'dark',
  });
});

test('no window can take back what another has learned about the hints', () => {
  const preferences = createUiPreferences(keys, () => store, listeners);
  const write = (state: object) =>
    preferences.writeUiPreference('contextualGuidanceState', JSON.stringify(state));
  write({ websiteOpens: 4, voice: { dismissals: 1, snoozedUntil: 99 }, writing: { introduced: true } });
  write({ websiteOpens: '9', browsingVisits: 9, writing: { used: true, dismissals: 7 }, other: {} });
  expect(JSON.parse(preferences.getUiPreference('contextualGuidanceState') ?? '')).toEqual({
    websiteOpens: 4,
    browsingVisits: 3,
    voice: { used: false, introduced: false, dismissals: 1, snoozedUntil: 99 },
    writing: { used: true, introduced: true, dismissals: 2, snoozedUntil: 0 },
  });
});

test.each([
  ['https://reports.example/1', true],
  [undefined, null],
])('crash reports that go to %s count as allowed: %s', (address, allowed) => {
  const handlers = new Map<string, (...args: unknown[]) => unknown>();
  const preferences = createUiPreferences(keys, () => store, listeners);
  preferences.writeSwitch('diagnosticsEnabled', true);
  const ipc = { answer: (method: string, handler: () => unknown) => handlers.set(method, handler) };
  answerPreferenceChannels(ipc, preferences, address);
  expect(handlers.get('getDiagnosticsEnabled')?.()).toBe(allowed);
});

test('without a profile everything has its default and nothing is stored', () => {
  const preferences = createUiPreferences(keys, () => undefined, listeners);
  expect(preferences.isEnabled('dictationEnabled')).toBe(true);
  expect(preferences.isEnabled('diagnosticsEnabled')).toBe(false);
  expect(preferences.writeUiPreference('themeMode', 'dark')).toBe(false);
  expect(preferences.readUiPreferences()).toEqual({});
});

test('one misspelt switch refuses the whole patch, so the compiler looks for it in what is spread, too', () => {
  const preferences = createUiPreferences(keys, () => store, listeners);
  const misspelt = { wakeWordEnable: true };
  // @ts-expect-error: no area has such a switch
  expect(preferences.writeSwitches({ dictationEnabled: false, ...misspelt })).toBe(false);
  expect(preferences.isEnabled('dictationEnabled')).toBe(true);
});
