// The document library as it lies on the disk: each file beside a record of it, both named by the id. The runtime
// writes there; the host only reads, to open a file or to hand it to a form.
import { lstat, readdir, readFile, realpath } from 'node:fs/promises';
import { join } from 'node:path';

import { membersOf } from '#shared/checks.ts';
import type { DocumentSummary, ListedDocument } from '#shared/documents/contract.ts';
import { baseNameOf, extensionsFor } from '#shared/documents/file-types.ts';
import { sha256 } from '../sha256.ts';
import { unlessMissing } from '../storage/unless-missing.ts';

export interface FileRecord {
  readonly id: string;
  readonly filename: string;
  readonly extension: string;
  readonly savedAt: string;
}

export interface DocumentRecord extends FileRecord, DocumentSummary {}

/** Where a saved file is. It never goes to a page. */
export interface DocumentFile {
  readonly filePath: string;
  readonly filename: string;
  readonly extension: string;
}

export const documentsFolder = (root: string): string => join(root, 'data', 'documents');
export const resumesFolder = (root: string): string => join(root, 'data', 'job-search');
export const currentResumeFile = (root: string): string => join(resumesFolder(root), 'latest.json');

export function isDocumentId(id: unknown): id is string {
  return typeof id === 'string' && /^[a-f0-9-]{36}$/.test(id);
}

export function fingerprintOf(hash: string): string {
  return hash.slice(0, 12);
}

export function newestFirst(one: FileRecord, other: FileRecord): number {
  return Date.parse(other.savedAt) - Date.parse(one.savedAt);
}

export async function readJsonFile<Value>(file: string): Promise<Value | null> {
  const text = await unlessMissing(readFile(file, 'utf8'));
  return text === null ? null : JSON.parse(text);
}

export async function recordsAt<Stored extends FileRecord>(folder: string): Promise<Stored[]> {
  const names = (await unlessMissing(readdir(folder))) ?? [];
  const files = names.filter((name) => name.endsWith('.json') && isDocumentId(name.slice(0, -5)));
  const records = await Promise.all(files.map((name) => readJsonFile<Stored>(join(folder, name))));
  return records.filter((record) => record !== null);
}

/** The id of the current résumé as the pointer names it, unchecked. */
export async function currentResumeId(root: string): Promise<unknown> {
  return membersOf(await readJsonFile(currentResumeFile(root))).id;
}

/** The records of documents and résumés alike. */
export async function libraryRecords(root: string): Promise<DocumentRecord[]> {
  const [documents, resumes] = await Promise.all([
    recordsAt<DocumentRecord>(documentsFolder(root)),
    recordsAt(resumesFolder(root)),
  ]);
  return [...documents, ...resumes.map((resume) => ({ ...resume, documentType: 'resume' as const }))];
}

/** The current résumé first, then the newest. The same bytes under the same purpose are listed once. */
export async function listDocuments(root: string): Promise<ListedDocument[]> {
  const [records, currentId] = await Promise.all([libraryRecords(root), currentResumeId(root)]);
  records.sort((a, b) => Number(b.id === currentId) - Number(a.id === currentId) || newestFirst(a, b));
  const listed = new Map<string, ListedDocument>();
  for (const { id, documentType, filename, savedAt } of records) {
    const bytes = await readDocumentBytes(root, id);
    if (!bytes) continue;
    const hash = sha256(bytes);
    const key = `${documentType} ${hash}`;
    if (listed.has(key)) continue;
    const entry = {
      id,
      documentType,
      filename,
      savedAt,
      size: bytes.length,
      fingerprint: fingerprintOf(hash),
    };
    listed.set(key, documentType === 'resume' ? { ...entry, current: id === currentId } : entry);
  }
  return [...listed.values()];
}

/** The document's bytes. Null when the file was deleted behind the library's back. */
export function readDocumentBytes(root: string, id: string): Promise<Buffer | null> {
  return unlessMissing(resolveDocumentFile(root, id).then(({ filePath }) => readFile(filePath)));
}

/** The path of a document's file. Neither the id nor a record can lead out of the library. */
export async function resolveDocumentFile(root: string, id: unknown): Promise<DocumentFile> {
  if (!isDocumentId(id)) throw new Error('Invalid document ID.');
  const document = await readJsonFile<FileRecord>(join(documentsFolder(root), `${id}.json`));
  const folder = document ? documentsFolder(root) : resumesFolder(root);
  const record = document ?? (await readJsonFile<FileRecord>(join(folder, `${id}.json`)));
  const allowed = extensionsFor(document ? 'other_document' : 'resume');
  if (record?.id !== id || !allowed.includes(record.extension)) {
    throw new Error('Invalid saved document metadata.');
  }
  const name = `${id}${record.extension}`;
  const filePath = join(folder, name);
  const isPlainFile = (await lstat(filePath)).isFile();
  if (!isPlainFile || (await realpath(filePath)) !== join(await realpath(folder), name)) {
    throw new Error('Invalid saved document file.');
  }
  return { filePath, filename: baseNameOf(record.filename), extension: record.extension };
}
