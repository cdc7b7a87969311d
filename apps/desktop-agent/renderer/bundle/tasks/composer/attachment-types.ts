/** What may be attached. The type goes by the name: systems disagree on what a file like a .csv is. */
const MIME_TYPES: ReadonlyMap<string, string> = new Map([
  ['pdf', 'application/pdf'],
  ['docx', 'application/vnd.openxmlformats-officedocument.wordprocessingml.document'],
  ['txt', 'text/plain'],
  ['csv', 'text/csv'],
  ['png', 'image/png'],
  ['jpg', 'image/jpeg'],
  ['jpeg', 'image/jpeg'],
  ['webp', 'image/webp'],
]);

/** The type of a file that may be attached, or undefined. */
export function attachmentMimeType(filename: string): string | undefined {
  const [extension] = /[^.]+$/.exec(filename.toLowerCase()) ?? [];
  return filename.includes('.') && extension ? MIME_TYPES.get(extension) : undefined;
}
