import { beforeEach, expect, test, vi } from 'vitest';
import type { ImportableProfile } from '#shared/browser-import/contract.ts';
import type { ImportPanelStatus } from '../../contracts/browser-import/import-panel.ts';
import type { HostBridge } from '../../contracts/globals/host.ts';
import { browserImportStatusView } from './import-card.ts';
import { chooseBrowser, chooseProfile, importPanel, chromeImportPanel as panel } from './import-panel.ts';
import { markPasswordsPending, pendingBrowserSetupStorage } from './pending-browser-setup.ts';

const untouched = importPanel.snapshot();
/** The host's preference. A list that holds "refused" is one that it does not take. */
let kept: string | null;

beforeEach(() => {
  kept = null;
  localStorage.clear();
  importPanel.replace(untouched);
  const host: Partial<HostBridge> = {
    getUiPreference: () => kept,
    setUiPreference(_key, value) {
      if (String(value).includes('refused')) return false;
      kept = String(value);
      return true;
    },
  };
  vi.stubGlobal('orvanBrowser', host);
  return () => vi.unstubAllGlobals();
});

const profile = (id: string, fields: Partial<ImportableProfile> = {}): ImportableProfile => ({
  id,
  name: id,
  displayName: '',
  email: '',
  hasBookmarks: true,
  hasHistory: true,
  accessRequired: null,
  importedAt: null,
  importedBookmarks: 0,
  needsReimport: false,
  ...fields,
});

function statusOf(browsers: Record<string, ImportableProfile[]>): ImportPanelStatus {
  const list = Object.entries(browsers).map(([id, profiles]) => ({
    id,
    name: id,
    accessMethod: null,
    profiles,
  }));
  return { available: true, summary: null, browsers: list };
}

const card = () => browserImportStatusView(importPanel.snapshot());
const imported = { importedAt: '2026-01-01T00:00:00.000Z', importedBookmarks: 1 };

test('the browser that is still to be imported is offered first, and a lost profile must be chosen anew', () => {
  panel.showStatus(
    statusOf({ Edge: [], Chrome: [profile('Default', imported)], Comet: [profile('A'), profile('B')] }),
  );
  expect(panel.getSelection()).toMatchObject({ browserId: 'Comet', profileId: 'A' });
  chooseProfile('B');
  panel.showStatus(statusOf({ Comet: [profile('A')] }));
  expect(panel.getSelection().profileId).toBe('');
  expect(card().primary).toMatchObject({ label: 'Import', disabled: true });
  panel.showStatus(statusOf({ Chrome: [profile('Default', imported)] }));
  expect(card()).toMatchObject({
    status: 'Imported',
    copy: '1 bookmark from this profile is in Orvanta. Import again to bring over anything new.',
  });
});

test.each([
  [() => panel.showLoading(), 'Checking browsers', undefined],
  [() => panel.showStatus({ available: false }), 'Unavailable in this edition', undefined],
  [() => panel.showStatus(statusOf({ Chrome: [] })), 'No browsers found', 'Check again'],
  [() => panel.showImporting(), 'Importing from Chrome', 'Importing'],
  [() => panel.showError('No.', 'picker_busy'), 'Choose Safari folder', 'Choose Safari folder'],
  [() => panel.showError('No.'), 'Import failed', 'Try again'],
  [() => panel.showResult({ imported: {} }), 'Import complete', 'Import again'],
  [
    () => panel.showResult({ imported: {}, openTabsIncomplete: true }),
    'Imported with warnings',
    'Import again',
  ],
] as const)('the card %# says how it stands and what can be done', (show, status, button) => {
  panel.showStatus(statusOf({ Chrome: [profile('Default')] }));
  show();
  expect([card().status, card().primary?.label]).toEqual([status, button]);
});

test('passwords that did not come over are offered again, until they have', () => {
  const status = statusOf({ Chrome: [profile('Default')], Edge: [profile('Default')] });
  panel.showStatus({ ...status, browserPasswordImports: { Chrome: 'direct' } });
  expect(panel.getSelection()).toMatchObject({ includePasswords: true });
  panel.showResult({ imported: { bookmarks: 2, history: 1 }, passwordImportCanceled: true });
  expect(card()).toMatchObject({
    copy: 'Imported 2 bookmarks from Chrome and ranked Apps using 1 frequently visited site. Password import is pending. Continue when you’re ready.',
    primary: { label: 'Import passwords' },
    secondary: { label: 'Import again' },
  });
  chooseBrowser('Edge');
  expect(card().status).toBe('Ready to import');
  chooseBrowser('Chrome');
  const PENDING = 'Password import pending';
  const nothingYet = { copy: 'Password import is pending. Continue when you’re ready.' };
  expect(card()).toMatchObject({ ...nothingYet, status: PENDING, secondary: { label: 'Import' } });
  panel.showStatus(statusOf({ Chrome: [profile('Default', imported)] }));
  expect(card()).toMatchObject({ status: PENDING, secondary: { label: 'Import again' } });
  panel.showResult({ imported: {}, passwordImportCanceled: false, passwordMessage: 'Imported 3 passwords.' });
  expect(card().copy).toContain('Imported 3 passwords.');
  expect(kept).toBe('[]');
});

test('the pending list lies with the host, and what it refuses is still read', () => {
  const { getItem, setItem } = pendingBrowserSetupStorage;
  localStorage.setItem('orvan.pending-browser-setup.v1', '[1]');
  expect([getItem(), kept, localStorage.length]).toEqual(['[1]', '[1]', 0]);
  setItem('', '["refused"]');
  expect([getItem(), kept]).toEqual(['["refused"]', '[1]']);
  setItem('', '[2]');
  expect([getItem(), kept, localStorage.length]).toEqual(['[2]', '[2]', 0]);
  kept = 'no list';
  markPasswordsPending({ browserId: 'chrome', profileId: 'Default' }, true);
  expect(JSON.parse(getItem())).toEqual([{ browserId: 'chrome', profileId: 'Default', kind: 'passwords' }]);
});
