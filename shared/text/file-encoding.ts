import { textOf } from '../checks.ts';

/** The files that go along with a message to the makers, by extension. */
export const FILE_TYPES: ReadonlyMap<string, string> = new Map([
  ['png', 'image/png'],
  ['jpg', 'image/jpeg'],
  ['jpeg', 'image/jpeg'],
  ['webp', 'image/webp'],
  ['gif', 'image/gif'],
  ['pdf', 'application/pdf'],
  ['txt', 'text/plain'],
  ['log', 'text/plain'],
  ['json', 'application/json'],
  ['csv', 'text/csv'],
]);

/** The type that a file's name stands for, or the empty text. */
export function inferredFileType(filename: unknown): string {
  const extension = textOf(filename).toLowerCase().split('.').at(-1) ?? '';
  return FILE_TYPES.get(extension) ?? '';
}

/** How many characters are converted in one call. More don't fit into one. */
const CHUNK = 0x8000;

export async function fileBase64(file: Blob): Promise<string> {
  const bytes = new Uint8Array(await file.arrayBuffer());
  let binary = '';
  for (let start = 0; start < bytes.length; start += CHUNK) {
    binary += String.fromCharCode(...bytes.subarray(start, start + CHUNK));
  }
  return btoa(binary);
}
