import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { ENGINE_FOLDER } from './launch.ts';

/** Where the engine notes each download for itself, one of a private tab, too. */
const LISTS = ['History', 'History-journal', 'shared_proto_db'];

/**
 * Deletes what the engine has noted of downloads, with their whole addresses: some hold the key to the file. The
 * application has its own list, and no download goes on in the next run. The engine must not be running.
 */
export async function forgetOwnLists(folder: string): Promise<void> {
  const options = { recursive: true, force: true };
  await Promise.all(LISTS.map((name) => rm(join(folder, ENGINE_FOLDER, 'Default', name), options)));
}
