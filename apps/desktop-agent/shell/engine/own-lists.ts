import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { ENGINE_FOLDER } from './launch.ts';

/** Where the engine notes for itself each download, and the address of each page with an icon, also of a private tab. */
const LISTS = ['History', 'History-journal', 'shared_proto_db', 'Favicons', 'Favicons-journal'];

/**
 * Deletes what the engine has noted of downloads and pages, with their whole addresses: some hold the key to a file or an
 * account. The application has its own lists, and no download goes on in the next run. The engine must not be running.
 */
export async function forgetOwnLists(folder: string): Promise<void> {
  const options = { recursive: true, force: true };
  await Promise.all(LISTS.map((name) => rm(join(folder, ENGINE_FOLDER, 'Default', name), options)));
}
