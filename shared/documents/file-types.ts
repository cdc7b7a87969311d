import { DOCUMENT_LABELS } from '../web/form-fields.ts';

/** What a saved document is for. */
export type DocumentPurpose = keyof typeof DOCUMENT_LABELS;

export const DOCUMENT_MAX_BYTES = 5 * 1024 * 1024;

/** The formats of the document library, by extension. */
export const DOCUMENT_MEDIA_TYPES: Readonly<Record<string, string>> = Object.freeze({
  '.pdf': 'application/pdf',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.docx': 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  '.txt': 'text/plain',
});

export function isDocumentPurpose(value: unknown): value is DocumentPurpose {
  return typeof value === 'string' && Object.hasOwn(DOCUMENT_LABELS, value);
}

export function extensionsFor(purpose: DocumentPurpose): readonly string[] {
  if (purpose === 'resume') return ['.pdf', '.docx', '.txt'];
  if (purpose === 'photo') return ['.png', '.jpg', '.jpeg', '.webp'];
  return Object.keys(DOCUMENT_MEDIA_TYPES);
}

/** The last component of a path of any system. */
export function baseNameOf(path: string): string {
  return path.split(/[\\/]/).at(-1) ?? '';
}

/** The extension of a file's name, in lower case and with its full stop; empty for a name without one. */
export function extensionOf(filename: string): string {
  return /.(\.[^.]*)$/.exec(baseNameOf(filename))?.[1]?.toLowerCase() ?? '';
}

/** Whether a file input with this `accept` attribute takes a file of that name. */
export function acceptsFile(accept: string, filename: string): boolean {
  if (!accept.trim()) return true;
  const extension = extensionOf(filename);
  const mediaType = DOCUMENT_MEDIA_TYPES[extension];
  const admitting = ['*/*', extension, mediaType, mediaType?.replace(/\/.*/, '/*')].filter(Boolean);
  return accept.split(',').some((item) => admitting.includes(item.trim().toLowerCase()));
}
