import { createFileQueue } from '#common/storage/file-queue.ts';
import { membersOf } from '#shared/checks.ts';
import { type AppFolderListing, GENERAL_SPACE_KEY } from '#shared/home/contract.ts';
import type { AppFolders } from './app-folders.ts';
import { readId, type Spaces } from './spaces.ts';
import { refuse } from './store.ts';

export type SpaceDeletion = ReturnType<typeof createSpaceDeletion>;

/**
 * Deletes a Space together with its folders, whole or not at all, although they lie in two files. What is to become
 * of the folders is noted beside them first. Then one write deletes the Space, and whoever finds the note afterwards,
 * be it after a crash, carries it out or drops it by whether the Space is gone.
 */
export function createSpaceDeletion(spaces: Spaces, folders: AppFolders) {
  const queue = createFileQueue();
  const alone = <Result>(work: () => Promise<Result>) => queue.run('spaces and folders', work);

  async function spaceIds(includeArchived: boolean): Promise<Set<string>> {
    const listing = await spaces.listSpaces({ includeArchived });
    return new Set([GENERAL_SPACE_KEY, ...listing.spaces.map(({ id }) => id)]);
  }

  async function settle(): Promise<void> {
    const departure = await folders.plannedDeparture();
    if (departure) await folders.settleDeparture(!(await spaceIds(true)).has(departure.spaceId));
  }

  function deleteSpace(
    id: string,
    body: { readonly folderDestinationId?: unknown; readonly appIds?: unknown },
  ) {
    const spaceId = readId(id);
    const destinationId = readId(body.folderDestinationId);
    return alone(async () => {
      await settle();
      if (destinationId && (destinationId === spaceId || !(await spaceIds(false)).has(destinationId))) {
        refuse('Folder destination Space was not found.');
      }
      if (spaceId === GENERAL_SPACE_KEY || !(await spaceIds(true)).has(spaceId))
        refuse('Space was not found.');
      await folders.planDeparture({ spaceId, destinationId, appIds: membersOf(body.appIds) });
      const removed = await spaces.deleteSpace(spaceId);
      const foldersCleanupPending = await settle().then(
        () => false,
        () => true,
      );
      return { removed, foldersCleanupPending };
    });
  }

  /** Lists the folders, after clearing away those of Spaces that are no more. */
  function listLivingFolders(): Promise<AppFolderListing> {
    return alone(async () => {
      await settle();
      const listing = await folders.listAppFolders();
      const known = await spaceIds(true);
      const named = new Set([
        ...listing.folders.map(({ spaceId }) => spaceId),
        ...Object.keys(listing.orders),
      ]);
      const orphans = named.difference(known);
      if (orphans.size === 0 || !(await spaces.isListingComplete())) return listing;
      for (const spaceId of orphans) await folders.deleteFoldersForSpace(spaceId);
      return folders.listAppFolders();
    });
  }

  return Object.freeze({ deleteSpace, listLivingFolders });
}
