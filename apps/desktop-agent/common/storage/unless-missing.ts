import { errorCode } from '#shared/coded-error.ts';

/** What was read, or null when the file or folder is missing. Every other failure is passed on. */
export function unlessMissing<Value>(reading: Promise<Value>): Promise<Value | null> {
  return reading.catch((error) => {
    if (errorCode(error) === 'ENOENT') return null;
    throw error;
  });
}
