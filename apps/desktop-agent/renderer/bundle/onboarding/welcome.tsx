// The welcome dialog and what goes on after it: the setup jobs with their card, and the imports that were left.
import { render } from 'preact';
import { createEpoch } from '#shared/epoch.ts';
import type { OnboardingWelcomeFeature, WelcomeServices } from '../../contracts/onboarding/welcome.ts';
import { onPasswordsImported, type PendingBrowserSetup } from '../browser-import/contract.ts';
import { mountStore } from '../core/mount.tsx';
import { type ImportSource, loadBrowserSetupSources, loadReadiness } from './setup/import-sources.ts';
import {
  bookmarkImportJob,
  emailVerificationJob,
  passwordImportJob,
  type SetupJob,
} from './setup/setup-jobs.ts';
import { BrowserSetupProgress } from './setup/setup-progress.tsx';
import { createBrowserSetupJobs } from './setup/setup-runner.ts';
import { OnboardingWelcomeDialog } from './welcome-dialog.tsx';

export function createOnboardingWelcome(): OnboardingWelcomeFeature {
  const jobs = createBrowserSetupJobs();
  const restores = createEpoch();
  const dialog = mountStore<{ readonly services: WelcomeServices }>(
    'onboarding-welcome-root',
    { services: {} },
    ({ services }) => <OnboardingWelcomeDialog services={services} jobs={jobs} />,
  );
  const card = document.getElementById('onboarding-setup-progress-root');
  if (card) render(<BrowserSetupProgress jobs={jobs} />, card);

  const loadSources = async () => (await loadBrowserSetupSources(dialog.snapshot().services)).sources;

  /** Offers what is left of earlier setups, or of those in other windows. */
  async function restorePending(): Promise<void> {
    const isLatest = restores.begin();
    const missing = jobs.reconcileSaved(jobs.saved());
    if (missing.length === 0) return;
    const sources = await loadSources();
    const found: SetupJob[] = [];
    const { requestVerification } = dialog.snapshot().services;
    for (const record of missing) {
      if (record.kind === 'email') {
        if (requestVerification) found.push(emailVerificationJob(record.address, requestVerification));
        continue;
      }
      const source = sources.find(({ id }) => id === record.browserId);
      const job = source && (await jobFor(source, record));
      if (job) found.push(job);
    }
    if (isLatest()) jobs.restore(found);
  }

  const restoreQuietly = () => void restorePending().catch(() => {});

  window.orvanBrowser?.onUiPreferenceChanged?.(({ key }) => {
    if (key === 'pendingBrowserSetup') restoreQuietly();
  });
  onPasswordsImported(async ({ browserId, profileId, result }) => {
    const source = (await loadSources()).find(({ id }) => id === browserId);
    const job = source && (await jobFor(source, { browserId, profileId, kind: 'passwords' }));
    if (job) jobs.passwordResult(job, result);
  });

  return {
    configure(services) {
      dialog.patch({ services });
      restoreQuietly();
    },
  };
}

type PendingImport = Exclude<PendingBrowserSetup, { kind: 'email' }>;

/** Undefined when the browser, its profile or the way to its passwords is gone. */
async function jobFor(source: ImportSource, record: PendingImport): Promise<SetupJob | undefined> {
  const { profileId } = record;
  const readiness = loadReadiness(source);
  const isListed = (await readiness).profiles.some(({ id }) => id === profileId);
  if (!isListed) return;
  if (record.kind === 'passwords') return source.importPasswords && passwordImportJob({ source, profileId });
  const { includeOpenTabs, includePasswords } = record;
  return bookmarkImportJob({
    source,
    selectedProfileId: profileId,
    readiness,
    includeOpenTabs,
    includePasswords,
  });
}
