import { readFile, rm } from 'node:fs/promises';

import { atomicWriteSync } from '#common/storage/atomic-write-sync.ts';
import type { Shell, ShellWindow } from '#shell/types/index.ts';

const PREFIX = 'persist:orvan-private-';

/** The storage of a private task's own window. It is on the disk, and emptied when the last such window has closed. */
export function privateTaskPartition(profileId: string | null | undefined): string {
  return `${PREFIX}${profileId || 'default'}`;
}

export interface PrivateTaskStorage {
  watchWindows(): void;
  /** What the last run could not empty: it crashed, or that window was its last. */
  clearLeftovers(): Promise<void>;
}

/** `listFile` names the partitions that hold something, so that a start need not open any to find out. */
export function createPrivateTaskStorage(
  shell: Pick<Shell, 'windows' | 'partitions'>,
  listFile: string,
): PrivateTaskStorage {
  const used = new Set<string>();
  const earlierRuns = () => readFile(listFile, 'utf8').catch(() => '');
  const isOpen = (name: string) =>
    shell.windows.all.some(({ page, state }) => page.partition === name && !state.closed);

  function opened({ page: { partition } }: ShellWindow): void {
    if (!partition.startsWith(PREFIX)) return;
    used.add(partition);
    atomicWriteSync(listFile, [...used].join('\n'));
  }

  async function clearUnused(): Promise<void> {
    if (used.size === 0) return;
    for (const name of used) {
      if (isOpen(name)) continue;
      await shell.partitions.get(name).clearData();
      if (!isOpen(name)) used.delete(name);
    }
    if (used.size === 0) await rm(listFile, { force: true });
  }

  return Object.freeze({
    watchWindows() {
      shell.windows.on('opened', opened);
      shell.windows.on('closed', () => void clearUnused().catch(() => {}));
    },
    async clearLeftovers() {
      for (const name of (await earlierRuns()).split('\n')) if (name.startsWith(PREFIX)) used.add(name);
      await clearUnused();
    },
  });
}
