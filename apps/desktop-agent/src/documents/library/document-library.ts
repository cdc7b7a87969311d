// Adds documents to the library and removes them. Reading it is in `common/documents/`, which the host shares.
import { isUtf8 } from 'node:buffer';
import { randomUUID } from 'node:crypto';
import { readFile, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';

import {
  type DocumentRecord,
  documentsFolder,
  libraryRecords,
  readDocumentBytes,
  resolveDocumentFile,
} from '#common/documents/saved-files.ts';
import { textOf } from '#shared/checks.ts';
import type { DocumentSummary } from '#shared/documents/contract.ts';
import {
  baseNameOf,
  DOCUMENT_MAX_BYTES,
  extensionOf,
  extensionsFor,
  isDocumentPurpose,
} from '#shared/documents/file-types.ts';
import { holdsAt, isPdf, isPng } from '../file-signatures.ts';
import { extractDocxText } from '../text-extraction/document-text.ts';
import type { ResumePolicy } from './resume-evidence.ts';
import { forgetResume, saveResume } from './resume-store.ts';
import { decodeUpload, storeFile } from './store-file.ts';

const isJpeg = (bytes: Buffer) => holdsAt(bytes, 0, '\xff\xd8\xff');

/**
 * Decides by content whether a file is what its extension says. An extension without an entry is
 * not supported. A DOCX passes only if its text can be extracted, so a damaged archive counts as a
 * mismatch.
 */
const CONTENT_TESTS: Readonly<Record<string, (bytes: Buffer) => boolean | Promise<boolean>>> = {
  '.pdf': isPdf,
  '.png': isPng,
  '.jpg': isJpeg,
  '.jpeg': isJpeg,
  '.webp': (bytes) => holdsAt(bytes, 0, 'RIFF') && holdsAt(bytes, 8, 'WEBP'),
  '.txt': (bytes) => isUtf8(bytes) && !bytes.includes(0),
  '.docx': (bytes) =>
    extractDocxText(bytes).then(
      () => true,
      () => false,
    ),
};

/** Saves a document. The same bytes under the same purpose are stored once. Fails in words for the person. */
export async function saveDocument(
  root: string,
  upload: { readonly documentType?: unknown; readonly filename?: unknown; readonly content?: unknown },
  policy: ResumePolicy,
): Promise<DocumentSummary> {
  const { documentType } = upload;
  if (!isDocumentPurpose(documentType)) throw new Error('Choose a supported document type.');
  // Résumés leave here, because `saveResume` has its own limits and folder and also makes the
  // résumé the current one.
  if (documentType === 'resume') return { ...(await saveResume(root, upload, policy)), documentType };

  const filename = baseNameOf(textOf(upload.filename));
  const extension = extensionOf(filename);
  const matches = CONTENT_TESTS[extension];
  if (!matches) throw new Error('Choose a PDF, PNG, JPEG, WebP, DOCX, or TXT file.');
  const bytes = decodeUpload(upload.content, DOCUMENT_MAX_BYTES);
  if (!bytes) throw new Error('Choose a file under 5 MB.');
  if (bytes.length === 0 || bytes.length > DOCUMENT_MAX_BYTES) {
    throw new Error('Choose a nonempty file under 5 MB.');
  }
  if (!(await matches(bytes))) throw new Error('The file contents do not match its extension.');
  // Comes after the content test: a genuine PDF offered as a photo gets this message, a false one
  // the message above.
  if (!extensionsFor(documentType).includes(extension)) throw new Error('Choose an image for Photo.');

  // Takes the first identical copy, so a repeated upload returns the earlier id and file name and
  // writes nothing.
  let [record] = await copiesOf(root, await libraryRecords(root), documentType, bytes);
  if (!record) {
    const savedAt = new Date().toISOString();
    record = { id: randomUUID(), documentType, extension, filename, size: bytes.length, savedAt };
    await storeFile(documentsFolder(root), record, bytes);
  }
  // The extension is needed in the stored record but is not part of the summary.
  const { extension: _stored, ...summary } = record;
  return summary;
}

/** Removes a document, and its identical copies of the same purpose: the list shows them as one. */
export async function removeDocument(root: string, id: unknown): Promise<void> {
  // The bytes must be read before anything is deleted, as they are what the copies are compared
  // with. An invalid id fails here, with nothing removed.
  const bytes = await readFile((await resolveDocumentFile(root, id)).filePath);
  const records = await libraryRecords(root);
  const purpose = records.find((record) => record.id === id)?.documentType;
  // The copies include the named document itself, since its bytes equal its own.
  for (const copy of await copiesOf(root, records, purpose, bytes)) {
    const { filePath } = await resolveDocumentFile(root, copy.id);
    await rm(filePath, { force: true });
    await rm(join(dirname(filePath), `${copy.id}.json`), { force: true });
    // Must follow the two removals: it picks the newest résumé still on record, and would
    // otherwise find this one. If that is another copy, a later round removes it and picks again.
    if (purpose === 'resume') await forgetResume(root, copy.id);
  }
}

async function copiesOf(
  root: string,
  records: readonly DocumentRecord[],
  purpose: string | undefined,
  bytes: Buffer,
): Promise<DocumentRecord[]> {
  const copies: DocumentRecord[] = [];
  for (const record of records.filter(({ documentType }) => documentType === purpose)) {
    // A record whose bytes can't be had is no copy, and so is neither reused nor removed.
    if ((await readDocumentBytes(root, record.id))?.equals(bytes)) copies.push(record);
  }
  return copies;
}
