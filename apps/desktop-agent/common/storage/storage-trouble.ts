import { dirname } from 'node:path';

import { BRAND_NAME } from '#shared/brand-config.ts';
import { isFilledText, membersOf, textOf } from '#shared/checks.ts';
import { errorCode } from '#shared/coded-error.ts';

/** The code of a failure to open a store whose file a newer version has written. */
export const STORE_TOO_NEW = 'STORE_TOO_NEW';

const MISSING_PART = `A part of ${BRAND_NAME} is missing. If ${BRAND_NAME} was updated or removed, close it and start it again.`;

const SENTENCES = new Map([
  // Much of the application is loaded at its first use, and by then its folder may have been replaced.
  ['ERR_MODULE_NOT_FOUND', MISSING_PART],
  ['MODULE_NOT_FOUND', MISSING_PART],
  ['ENOSPC', 'There is no space left on the disk. Free some, then try again.'],
  ['EDQUOT', 'There is no space left on the disk. Free some, then try again.'],
  [
    STORE_TOO_NEW,
    `Your data belongs to a newer version of ${BRAND_NAME}. Update ${BRAND_NAME}, then try again.`,
  ],
]);
/** Folders that may not be used, that are not there, or whose disk is failing. */
const REFUSALS = new Set(['EACCES', 'EPERM', 'EROFS', 'ENOTDIR', 'EISDIR', 'EIO']);
const FOLDER_CALLS = new Set(['access', 'mkdir', 'scandir']);

/**
 * What the person can do about a disk or a folder that refuses, or that lacks what the application runs from; undefined
 * for every other failure.
 */
export function storageTrouble(error: unknown): string | undefined {
  const code = errorCode(error);
  const { path, syscall } = membersOf(error);
  if (!isFilledText(path) || !REFUSALS.has(code)) return SENTENCES.get(code);
  const folder = FOLDER_CALLS.has(textOf(syscall)) ? path : dirname(path);
  return `${BRAND_NAME} can’t use the folder ${folder}. Check its permissions and its disk, then try again.`;
}

/**
 * Logs a failure. Trouble with the disk comes with every file: the terminal gets it once, in a sentence, and the log
 * gets it all.
 */
export const logFailure = createFailureLog();

/** A log that remembers by itself which trouble it has told the terminal. */
export function createFailureLog(): (error: unknown) => void {
  const toldCodes = new Set<string>();

  return (error) => {
    const trouble = storageTrouble(error);
    const code = errorCode(error);
    if (trouble) console.debug(error);
    else console.error(error);
    if (!trouble || toldCodes.has(code)) return;
    toldCodes.add(code);
    console.error(`[${BRAND_NAME}] ${trouble}`);
  };
}
