import { rmSync } from 'node:fs';
import { rm } from 'node:fs/promises';

import { BRAND_NAME } from '#shared/brand-config.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { hostLog } from '../app/host-log.ts';
import type { Host } from '../area.ts';
import { UI_PARTITION } from '../windows/contract.ts';

const WHOLE_FOLDER = { recursive: true, force: true, maxRetries: 5 };

/** Erases what the application keeps of the person and starts it afresh. When that fails it says so and only quits. */
export async function deleteLocalData({
  areas,
  shell,
  profile,
  runtimeFolder,
  processes,
  shutDown,
  restart,
  showError,
}: Pick<
  Host,
  'areas' | 'shell' | 'profile' | 'runtimeFolder' | 'processes' | 'shutDown' | 'restart' | 'showError'
>): Promise<boolean> {
  const { tabs } = areas;
  const folders = [runtimeFolder, processes.hostedAccess.localFolder];
  try {
    tabs.suspendBrowserSessionSaves();
    // Everything that writes has written its last before the folder goes.
    await shutDown.shutDownDesktopApplication();
    await Promise.all(tabs.all().map((tab) => tabs.removeTab(tab)));
    // The UI's own storage holds copies of preferences and drafts.
    for (const name of [profile.activeBrowserPartition(), UI_PARTITION]) {
      await shell.partitions.get(name).clearData();
    }
    for (const folder of folders) await rm(folder, WHOLE_FOLDER);
  } catch (error) {
    await showError(
      `${BRAND_NAME} could not delete all local data`,
      `Some of it is still on this device, in ${folders.join(' or ')}. ${errorMessage(error)}`,
    );
    process.exitCode = 1;
    await shell.application.quit();
    return false;
  }
  // A window may still store a choice while it closes.
  process.once('exit', () => {
    try {
      for (const folder of folders) rmSync(folder, WHOLE_FOLDER);
    } catch (error) {
      hostLog.warn(`Could not delete the last local data: ${errorMessage(error)}`);
    }
  });
  return restart();
}
