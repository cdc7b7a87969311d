import { beforeEach, expect, test, vi } from 'vitest';
import type { ImportableProfile } from '#shared/browser-import/contract.ts';
import type { OnboardingImportStatus } from '../../../contracts/browser-import/onboarding-import.ts';
import { readPendingBrowserSetup, writePendingBrowserSetup } from '../../browser-import/contract.ts';
import { type ImportLoaders, loadBrowserSetupSources, loadReadiness } from './import-sources.ts';
import { bookmarkImportJob, emailVerificationJob } from './setup-jobs.ts';
import { createBrowserSetupJobs } from './setup-runner.ts';

beforeEach(() => localStorage.clear());

const profile = (more: Partial<ImportableProfile> = {}) =>
  ({ id: 'Default', email: 'ada@example.org', importedAt: null, ...more }) as ImportableProfile;

const status = (more: Partial<OnboardingImportStatus> = {}): OnboardingImportStatus => ({
  available: true,
  browsers: [{ id: 'chrome', name: 'Chrome', accessMethod: null, profiles: [profile()] }],
  browserPasswordImports: { chrome: 'direct' },
  passwordImportAvailable: true,
  safariPasswordImportAvailable: false,
  message: '',
  ...more,
});

async function chromeJob(loaders: ImportLoaders, includePasswords = true) {
  const { sources } = await loadBrowserSetupSources({ loadImport: async () => status(), ...loaders });
  const [source] = sources;
  if (!source) throw new Error('There is no browser.');
  const readiness = loadReadiness(source);
  return bookmarkImportJob({ source, selectedProfileId: 'Default', readiness, includePasswords });
}

const shown = (jobs: ReturnType<typeof createBrowserSetupJobs>) =>
  jobs.snapshot().steps.map(({ id, state, message }) => [id, state, message]);

test('bookmarks come first, then passwords, and what was canceled is offered again after a restart', async () => {
  const imported = { ok: true, message: '', bookmarkCount: 1, savedAppCount: 3 };
  const answers = [
    { passwordImportIncomplete: true, passwordImportCode: 'missing' },
    { passwordImportCanceled: true },
    { passwordImportedCount: 2, passwordImportMessage: 'Imported 2 passwords.' },
  ];
  const retryPasswords = vi.fn(async () => answers.shift() ?? {});
  const jobs = createBrowserSetupJobs();
  await jobs.start([await chromeJob({ startImport: async () => imported, retryPasswords })]);
  expect(shown(jobs)).toEqual([
    ['chrome', 'complete', '1 bookmark imported. 3 app shortcuts added.'],
    ['chrome-passwords', 'permission', expect.stringContaining('Export its passwords as CSV')],
  ]);
  expect(jobs.snapshot().steps[1]).toMatchObject({ requiresFile: true, actionLabel: 'Choose exported CSV' });

  await jobs.retryPasswords(['chrome-passwords']);
  expect(retryPasswords).toHaveBeenLastCalledWith(expect.objectContaining({ passwordImportMode: 'csv' }));
  expect(jobs.snapshot().steps[1]).toMatchObject({ state: 'permission', canceled: true });
  const left = [{ browserId: 'chrome', profileId: 'Default', kind: 'passwords' }];
  expect(readPendingBrowserSetup()).toEqual(left);

  await jobs.retry('chrome-passwords');
  expect(shown(jobs)[1]).toEqual(['chrome-passwords', 'complete', 'Imported 2 passwords.']);
  expect(readPendingBrowserSetup()).toEqual([]);
});

test('a window settles its own imports, and leaves those of another one in the list', async () => {
  const elsewhere = { browserId: 'edge', profileId: 'Default', kind: 'passwords' } as const;
  writePendingBrowserSetup([elsewhere]);
  const jobs = createBrowserSetupJobs();
  const message = 'Google Chrome bookmarks could not be read. Quit Google Chrome and try again.';
  await jobs.start([await chromeJob({ startImport: async () => ({ ok: false, message }) })]);
  expect(shown(jobs)).toEqual([['chrome', 'error', message]]);
  const own = { browserId: 'chrome', profileId: 'Default', kind: 'bookmarks' };
  expect(readPendingBrowserSetup()).toEqual([elsewhere, expect.objectContaining(own)]);

  // Another window left it for later: it did not run, and this one doesn't say that it did.
  expect(jobs.reconcileSaved([elsewhere])).toEqual([elsewhere]);
  expect(shown(jobs)).toEqual([['chrome', 'skipped', expect.stringContaining('Left for later.')]]);
  jobs.dismiss();
  expect(readPendingBrowserSetup()).toEqual([elsewhere]);
});

test('what was chosen waits when it can’t begin, and an import that is left goes on from there', async () => {
  const startImport = vi.fn(async () => ({ ok: true, message: '', bookmarkCount: 0 }));
  const jobs = createBrowserSetupJobs();
  const job = await chromeJob({ startImport }, false);
  jobs.restore([job]);
  jobs.restore([job]);
  const message = 'Chrome import pending. Continue when you’re ready.';
  expect(shown(jobs)).toEqual([['chrome', 'permission', message]]);
  expect(readPendingBrowserSetup()).toHaveLength(1);
  expect(startImport).not.toHaveBeenCalled();

  await jobs.retry('chrome');
  expect(jobs.snapshot().steps).toEqual([
    expect.objectContaining({ state: 'complete', empty: true, completeStatus: 'None found' }),
  ]);
});

test('an address is kept until its link is sent', async () => {
  const requestVerification = vi.fn(async () => {
    expect(readPendingBrowserSetup()).toEqual([{ kind: 'email', address: 'ada@example.org' }]);
    return {} as never;
  });
  await createBrowserSetupJobs().start([emailVerificationJob('ada@example.org', requestVerification)]);
  expect(requestVerification).toHaveBeenCalledOnce();
  expect(readPendingBrowserSetup()).toEqual([]);
});

test.each([
  [{ available: false }, 'Browser import is unavailable on this device.', []],
  [{ available: false, message: 'Not in this edition.' }, 'Not in this edition.', []],
  [{ browsers: undefined, canImport: true }, undefined, ['chrome']],
])('a status of %o offers what there is', async (more, message, ids) => {
  const given = { ...status(), ...more } as OnboardingImportStatus;
  const found = await loadBrowserSetupSources({ loadImport: async () => given });
  expect(found.message).toBe(message);
  expect(found.sources.map(({ id }) => id)).toEqual(ids);
});
