import { randomBytes } from 'node:crypto';

import type { Partitions } from '#shell/types/index.ts';

/** The storage of private tabs: in memory, shared by all of them, and wiped when the last one has gone. */
export interface IncognitoSessions {
  ensurePartition(): string;
  /** False while a tab still uses it. Never fails. The next private tab gets a partition of another name. */
  clearIfUnused(partition: string): Promise<boolean>;
}

export function createIncognitoSessionController(parts: {
  readonly partitions: Partitions;
  readonly isPartitionInUse: (partition: string) => boolean;
  readonly onCleared: (partition: string) => void;
}): IncognitoSessions {
  let current: string | null = null;
  const clearing = new Map<string, Promise<true>>();

  async function clearIfUnused(name: string): Promise<boolean> {
    if (!name || parts.isPartitionInUse(name)) return false;
    if (current === name) current = null;
    const cleared = clearing.get(name) ?? clear(name).finally(() => clearing.delete(name));
    clearing.set(name, cleared);
    return cleared;
  }

  async function clear(name: string): Promise<true> {
    const partition = parts.partitions.get(name);
    await Promise.allSettled([partition.clearData(), partition.closeConnections()]);
    parts.onCleared(name);
    return true;
  }

  return Object.freeze({
    ensurePartition() {
      current ??= `orvan-incognito-${randomBytes(12).toString('hex')}`;
      return current;
    },
    clearIfUnused,
  });
}
