// Where downloads go, and under which names.
import { lstat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { extname, join } from 'node:path';
import { userFolder } from '#shell/system/user-folder.ts';

const MOST_NUMBERED_NAMES = 1_000;
/** The longest name of a file. Disks count bytes, of which a letter of many scripts takes two or three. */
const LONGEST_NAME_BYTES = 255;
/** The length of the number that tells two files of one name apart, be it the time. */
const LONGEST_NUMBER = ' (1700000000000)'.length;

/** The person's Downloads folder. */
export async function downloadsFolder(options: Parameters<typeof userFolder>[2] = {}): Promise<string> {
  const folder = await userFolder('DOWNLOAD', 'Downloads', options);
  const home = options.home ?? homedir();
  return folder === home ? join(home, 'Downloads') : folder;
}

/** A name that a website suggested, as one that cannot leave its folder. */
export function safeDownloadFilename(name: string, platform = process.platform): string {
  const last = name.split(platform === 'win32' ? /[/\\]/ : '/').at(-1) ?? '';
  const safe = last.replaceAll(/[\p{Cc}\\:]/gu, '_').trim();
  return /^\.{0,2}$/.test(safe) ? 'download' : fittingFilename(safe);
}

/** Shortens a name that no disk would take, before its extension. */
export function fittingFilename(name: string): string {
  const own = extname(name);
  const extension = Buffer.byteLength(own) < LONGEST_NAME_BYTES / 2 ? own : '';
  const room = LONGEST_NAME_BYTES - LONGEST_NUMBER - Buffer.byteLength(extension);
  return cutToBytes(name.slice(0, name.length - extension.length), room) + extension;
}

/** The beginning of a text that fits into so many bytes, up to a whole letter. */
export function cutToBytes(text: string, most: number): string {
  if (Buffer.byteLength(text) <= most) return text;
  let size = 0;
  for (const { segment, index } of new Intl.Segmenter().segment(text)) {
    size += Buffer.byteLength(segment);
    if (size > most) return text.slice(0, index).trimEnd();
  }
  return text;
}

/** Finds a path that is neither on the disk nor in `reserved`, and adds it there. */
export async function uniqueDownloadPath(
  folder: string,
  suggestedName: string,
  reserved: Set<string>,
): Promise<string> {
  const name = safeDownloadFilename(suggestedName);
  const extension = extname(name);
  const numbered = (number: number) =>
    join(
      folder,
      number === 0 ? name : `${name.slice(0, name.length - extension.length)} (${number})${extension}`,
    );

  for (let attempt = 0; ; attempt++) {
    const path = numbered(attempt < MOST_NUMBERED_NAMES ? attempt : Date.now());
    const exists = await lstat(path).then(Boolean, () => false);
    if (exists || reserved.has(path)) continue;
    reserved.add(path);
    return path;
  }
}
