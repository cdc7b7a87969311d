/*
 * Keeps the ownership of host pages by tasks in memory, and decides when a list from the host may
 * change it. During a transfer no list is believed for that page. Afterwards a confirmed owner
 * outweighs lists that name another task, until the page vanishes or a new transfer begins.
 */
import type { HostPage } from '../../contracts/globals/task-tabs.ts';

export interface PageOwners {
  ownerOf(pageId: string): string;
  pageOf(taskId: string): string;
  claim(pageId: string, taskId: string): void;
  release(pageId: string, taskId?: string): void;
  releaseTask(taskId: string): void;
  /** Forgets pages that are gone; gives the ones that a task owned. */
  keepOnly(pageIds: ReadonlySet<string>): { readonly pageId: string; readonly taskId: string }[];

  beginTransfer(pageId: string): void;
  endTransfer(pageId: string, confirmedTaskId: string): void;
  isInTransfer(pageId: string): boolean;
  /** Whether the host's list may say whose this page is: it can be older than a transfer. */
  accepts(page: HostPage, taskId: string): boolean;
}

/** Which task owns which of the host's pages, as far as this page knows. */
export function createPageOwners(): PageOwners {
  const owners = new Map<string, string>();
  const transfers = new Set<string>();
  // The owner settled by the last transfer. Releasing a page leaves this entry in place.
  const confirmed = new Map<string, string>();

  // With a task given, the page is let go only if that task still has it, so a late release can't
  // take it from a new owner.
  function release(pageId: string, taskId = owners.get(pageId)): void {
    if (owners.get(pageId) === taskId) owners.delete(pageId);
  }

  return Object.freeze({
    ownerOf: (pageId: string) => owners.get(pageId) ?? '',
    pageOf: (taskId: string) => [...owners].find(([, owner]) => owner === taskId)?.[0] ?? '',
    claim: (pageId: string, taskId: string) => {
      owners.set(pageId, taskId);
    },
    release,
    releaseTask(taskId: string) {
      for (const [pageId, owner] of [...owners]) if (owner === taskId) owners.delete(pageId);
    },
    keepOnly(pageIds: ReadonlySet<string>) {
      // A page that comes back under the same id is judged afresh.
      for (const pageId of [...confirmed.keys()]) if (!pageIds.has(pageId)) confirmed.delete(pageId);
      const gone = [...owners].filter(([pageId]) => !pageIds.has(pageId));
      for (const [pageId] of gone) owners.delete(pageId);
      return gone.map(([pageId, taskId]) => ({ pageId, taskId }));
    },
    beginTransfer(pageId: string) {
      confirmed.delete(pageId);
      transfers.add(pageId);
    },
    endTransfer(pageId: string, confirmedTaskId: string) {
      transfers.delete(pageId);
      // The new owner must have claimed the page before the transfer ends, or nothing is
      // confirmed.
      if (confirmedTaskId && owners.get(pageId) === confirmedTaskId) confirmed.set(pageId, confirmedTaskId);
    },
    isInTransfer: (pageId: string) => transfers.has(pageId),
    accepts(page: HostPage, taskId: string) {
      // With "new" confirmed, a list that says "old" is refused; with nothing confirmed, any task
      // is accepted.
      return !transfers.has(page.id) && (confirmed.get(page.id) ?? taskId) === taskId;
    },
  });
}
