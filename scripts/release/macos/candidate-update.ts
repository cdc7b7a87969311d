// How a build finds the candidate as an update, and installs it.
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';

import type { HostBridge } from '../../../apps/desktop-agent/renderer/contracts/globals/host.ts';
import type { RunningHost } from '../harness/host.ts';
import type { InstalledBuild } from '../harness/system.ts';
import { wait } from '../harness/wait.ts';

/** Where the build looks for updates by itself. */
export async function readReleasedFeed({ resourcesFolder }: InstalledBuild): Promise<string> {
  const { updateUrl } = JSON.parse(await readFile(join(resourcesFolder, 'release-config.json'), 'utf8'));
  return `${updateUrl}`.replace(/\/?$/, '/');
}

export async function downloadUpdate(host: RunningHost, home: Page, timeoutMs: number): Promise<void> {
  const { ok } = await home.evaluate(() => (window.orvanBrowser as Required<HostBridge>).checkForUpdates());
  if (!ok) throw new Error('The candidate feed could not be read.');
  const checkState = async () => {
    const { status, message } = await host.run(({ host: { areas } }) => areas.installation.updaterState());
    if (status !== 'ready') throw new Error(message);
  };
  await wait(checkState, 'Verified candidate feed download', timeoutMs);
}

/** Ends the build, which then doesn't start again. Its answer may not come any more. */
export async function installUpdate(host: RunningHost, home: Page): Promise<void> {
  await host.run(() => {
    // An application leaves its next start to a parent whom it can tell.
    process.send ??= () => true;
  });
  const ask = () => {
    (window.orvanBrowser as Required<HostBridge>).installUpdate().catch(() => {});
  };
  await home.evaluate(ask).catch(() => {});
}
