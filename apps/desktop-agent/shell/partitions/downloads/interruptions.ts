import { type CodedError, codedError } from '#shared/coded-error.ts';

/** The engine's words for why a download stopped, with the disk's code where it was the disk. */
const REASONS: readonly (readonly [word: RegExp, message: string, code?: string])[] = [
  [/^FILE_NO_SPACE/, 'There is no space left on the disk.', 'ENOSPC'],
  [/^FILE_/, 'The file could not be written to the disk.'],
  [/^SERVER_(UNAUTHORIZED|FORBIDDEN)/, 'The site no longer gives this file out.'],
  [/^SERVER_CONTENT_LENGTH_MISMATCH/, 'The connection was lost.'],
  [/^SERVER_/, 'The site did not send the whole file.'],
  [/^CRASH/, 'The browser was closed.'],
];

export function interruption(word = ''): CodedError {
  const [, message, code] = REASONS.find(([known]) => known.test(word)) ?? [];
  return codedError(code ?? word, message ?? 'The connection was lost.');
}
