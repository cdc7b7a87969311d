/*
 * Builds a real import service on a temporary home folder, so that tests exercise detection,
 * permissions and storage together. The caller writes browser profiles into the returned folders,
 * then calls `run`, which imports Chrome with consent given unless told otherwise. The service and
 * `replacePolicy` share one policy object, so a test can take the policy away and bring it back
 * between calls. The home folder is removed when the test finishes.
 */
import { mkdir, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';

import type { ImportRequest } from '#shared/browser-import/contract.ts';
import type { DesktopProductPolicy } from '#shared/policy/desktop-product-policy.ts';
import { examplePolicy } from '#shared/policy/example/example-policy.ts';
import { createPermissions } from '../turns/permissions/permissions.ts';
import { createBrowserImport } from './browser-import.ts';
import type { SafariSource } from './safari-source.ts';

export const { chromeImport } = examplePolicy() as unknown as DesktopProductPolicy;

/**
 * Rejects instead of answering with nothing, so a test that reaches Safari without supplying a
 * source gets an error from `read`.
 */
const noSafari: SafariSource = {
  profile: () => Promise.reject(new Error('There is no Safari here.')),
  read: () => Promise.reject(new Error('There is no Safari here.')),
};

/** A machine of its own, whose browsers the test writes, with an empty profile of ours. */
export async function openTestImport({
  platform = 'linux' as NodeJS.Platform,
  safari = noSafari,
  isMacAppStore = false,
} = {}) {
  const home = await mkdtemp(join(tmpdir(), 'import-'));
  // Registered right after the folder exists, so it is removed even if the setup below fails.
  onTestFinished(() => rm(home, { recursive: true, force: true, maxRetries: 5 }));
  const rootDir = join(home, 'profile');
  await mkdir(join(rootDir, 'data'), { recursive: true });
  const policy: Pick<DesktopProductPolicy, 'chromeImport'> = { chromeImport };
  const service = createBrowserImport({
    rootDir,
    permissions: createPermissions(rootDir),
    productPolicy: { getDesktopProductPolicy: () => policy as DesktopProductPolicy },
    safari,
    isMacAppStore,
    system: { platform, home, env: {} },
  });

  /** Fails with the reason when the import is refused. */
  async function run(request: Partial<ImportRequest> = {}) {
    // `request` is spread last, so a test can override the browser or pass `confirm: false`.
    const result = await service.importBrowserProfile({ browserId: 'chrome', confirm: true, ...request });
    if (!result.ok) throw new Error(result.reason);
    return result;
  }

  return {
    ...service,
    run,
    chrome: join(home, '.config/google-chrome'),
    edge: join(home, '.config/microsoft-edge'),
    store: join(rootDir, 'data/chrome-profile-summary.local.json'),
    // Changes the shared object in place, since the service holds a function that returns this
    // very object.
    replacePolicy(section: DesktopProductPolicy['chromeImport'] | undefined) {
      Object.assign(policy, { chromeImport: section });
    },
  };
}
