// Remembers for each profile that the person chose the Safari folder, and which folder that was.
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { readImportFile } from '#common/browser-import/source-file.ts';
import { atomicWrite } from '#common/storage/atomic-write.ts';
import { matches, membersOf } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';

export interface SafariGrant {
  readonly version: 1;
  /** In decimal digits, because they can be longer than a number holds. */
  readonly dev: string;
  readonly ino: string;
}

const LONGEST_GRANT = 1024;
const DIGITS = /^\d{1,24}$/;

const grantFile = (profileRoot: string) => join(profileRoot, 'data', 'safari-folder-consent.json');

/** The access to Safari's folder that the person gave. Undefined when there is none that can be trusted. */
export async function loadSafariGrant(profileRoot: string): Promise<SafariGrant | undefined> {
  const bytes = await readImportFile(grantFile(profileRoot), LONGEST_GRANT).catch(() => null);
  const { version, dev, ino } = membersOf(parseJson(String(bytes)));
  return version === 1 && matches(dev, DIGITS) && matches(ino, DIGITS) ? { version, dev, ino } : undefined;
}

/** Keeps the access to Safari's folder; without a grant it forgets the one that was kept. */
export async function saveSafariGrant(profileRoot: string, grant?: SafariGrant): Promise<void> {
  if (grant) await atomicWrite(grantFile(profileRoot), JSON.stringify(grant));
  else await rm(grantFile(profileRoot), { force: true });
}
