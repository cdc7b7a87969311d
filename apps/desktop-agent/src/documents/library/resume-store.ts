// The person's résumés with their text, and which of them is the current one.

import { randomUUID } from 'node:crypto';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import {
  currentResumeFile,
  currentResumeId,
  type FileRecord,
  isDocumentId,
  newestFirst,
  readDocumentBytes,
  readJsonFile,
  recordsAt,
  resumesFolder,
} from '#common/documents/saved-files.ts';
import { sha256 } from '#common/sha256.ts';
import { listOf, membersOf, textOf, type Unread, type UnreadMembers } from '#shared/checks.ts';
import { baseNameOf, DOCUMENT_MAX_BYTES, extensionOf, extensionsFor } from '#shared/documents/file-types.ts';
import { isPdf } from '../file-signatures.ts';
import { extractDocxText, extractPdfText } from '../text-extraction/document-text.ts';
import { type ResumePolicy, type ResumeStrength, resumeTextLimit } from './resume-evidence.ts';
import { decodeUpload, storeFile, writePrivateFile } from './store-file.ts';

export interface SavedResume extends FileRecord {
  readonly text: string;
}

/**
 * Joined on reading: the text comes from the résumé's record, the contact profile from the
 * separate file of its analysis.
 */
export interface Resume extends SavedResume {
  /** What an analysis of this very text found. It is verified again whenever it is used. */
  readonly contactProfile: readonly unknown[];
}

export type ResumeSummary = Pick<SavedResume, 'id' | 'filename' | 'savedAt'>;

export interface JobSearchPreferences {
  readonly linkedinUrl: string;
}

const SHORTEST_TEXT = 40;

/**
 * Named after the résumé, so that each one has its own analysis and `forgetResume` can find it by
 * id.
 */
export const resumeProfileFile = (root: string, id: string): string =>
  join(resumesFolder(root), `${id}.profile.json`);
const preferencesFile = (root: string) => join(resumesFolder(root), 'preferences.json');
const summaryOf = ({ id, filename, savedAt }: FileRecord): ResumeSummary => ({ id, filename, savedAt });

/** Stores a new résumé, or finds the identical earlier one, and makes it the current one. */
export async function saveResume(
  root: string,
  upload: { readonly filename?: unknown; readonly content?: unknown },
  policy: ResumePolicy,
): Promise<ResumeSummary> {
  const { uploadBytes, textChars } = policy.requireFeatureProductPolicy('resumeProcessing');
  // The policy can lower the limit for files but never raise it above that of the library.
  const limit = Math.min(DOCUMENT_MAX_BYTES, uploadBytes);
  const filename = baseNameOf(textOf(upload.filename));
  const extension = extensionOf(filename);
  if (!extensionsFor('resume').includes(extension)) throw new Error('Upload a PDF, DOCX, or TXT resume.');
  const bytes = decodeUpload(upload.content, limit);
  if (!bytes) throw new Error('Invalid resume upload.');
  if (bytes.length === 0 || bytes.length > limit) {
    throw new Error('Upload a nonempty resume within the current size limit.');
  }
  // Trimmed before it is measured, so blank space around the text doesn't help a short one over
  // the minimum.
  const text = (await readText(bytes, extension)).trim();
  if (text.length < SHORTEST_TEXT || text.includes('\0')) {
    throw new Error(
      'No readable resume text found. Upload a text-based PDF, DOCX, or TXT file; scanned PDFs need OCR first.',
    );
  }
  // Exactly the limit still passes. The limit is the policy's number of characters, but at most
  // 30,000.
  if (text.length > resumeTextLimit(policy)) {
    throw new Error(
      `Resume is too long. Upload a document with fewer than ${textChars.toLocaleString()} characters.`,
    );
  }

  // Only the extension and the bytes are compared. An earlier copy keeps its id and name, and with
  // them the analysis already stored for it.
  let record = await findIdentical(root, extension, bytes);
  if (!record) {
    // The extracted text is stored in the record, so later reads need not open the PDF or DOCX
    // again.
    record = { id: randomUUID(), filename, extension, savedAt: new Date().toISOString(), text };
    await storeFile(resumesFolder(root), record, bytes);
  }
  // Also done for a copy that was found, so uploading an older résumé again selects it.
  await makeCurrent(root, record.id);
  return summaryOf(record);
}

export async function getResume(root: string, named = 'latest'): Promise<Resume | null> {
  const id = named === 'latest' ? await currentResumeId(root) : named;
  // With no current résumé there is nothing to read, which is no error.
  if (id === undefined) return null;
  // The id becomes a file name below, so a malformed one must stop here.
  if (!isDocumentId(id)) throw new Error('Invalid saved resume ID.');
  const resume = await readJsonFile<SavedResume>(join(resumesFolder(root), `${id}.json`));
  return resume && { ...resume, contactProfile: listOf((await readProfileOf(root, resume)).contactProfile) };
}

export async function latestResumeSummary(root: string): Promise<ResumeSummary | null> {
  const resume = await getResume(root);
  return resume && summaryOf(resume);
}

/** The analysis of a background, as it is stored. */
export interface StoredProfile {
  /** Of what it was made. */
  readonly analysisKey: string;
  /**
   * Ties the analysis to the text it was made from; `readProfileOf` ignores it when the hashes
   * differ.
   */
  readonly resumeTextHash: string;
  readonly resumeId: string | null;
  readonly contactProfile: readonly unknown[];
  readonly strengths: readonly ResumeStrength[];
  /** What was typed where there is no résumé. */
  readonly experience?: string;
  readonly preferences: string;
  readonly roles: unknown;
  readonly locations: unknown;
  readonly linkedinUrl?: string;
  readonly preferencesExtra?: unknown;
  readonly analyzedAt: string;
}

/** The stored analysis of the résumé's present text; empty without one. */
export async function readProfileOf(
  root: string,
  { id, text }: SavedResume,
): Promise<UnreadMembers<StoredProfile>> {
  const profile = await readProfile(resumeProfileFile(root, id));
  // An analysis of another text, or one without a hash, counts as none, so outdated contact
  // details are never returned.
  return profile.resumeTextHash === sha256(text) ? profile : {};
}

/** After a résumé's file has gone: removes what was extracted from it, and lets the newest other one take over. */
export async function forgetResume(root: string, id: string): Promise<void> {
  await rm(resumeProfileFile(root, id), { force: true });
  const lastAnalysis = join(resumesFolder(root), 'latest-profile.json');
  // This file is shared and not named after a résumé, so it goes only if it was made from the
  // removed one.
  if ((await readProfile(lastAnalysis)).resumeId === id) await rm(lastAnalysis, { force: true });
  // Removing a résumé that isn't current leaves the choice as it is.
  if ((await currentResumeId(root)) !== id) return;
  const [newest] = (await recordsAt(resumesFolder(root))).sort(newestFirst);
  // Without another résumé the pointer file goes too, so that it doesn't name one that no longer
  // exists.
  await (newest ? makeCurrent(root, newest.id) : rm(currentResumeFile(root), { force: true }));
}

export async function getSavedJobSearchPreferences(root: string): Promise<JobSearchPreferences> {
  // Unlike `readProfile`, this passes a failed read on. `saveJobSearchPreferences` then stops
  // before it overwrites preferences that it couldn't read.
  return { linkedinUrl: textOf(membersOf(await readJsonFile(preferencesFile(root))).linkedinUrl).trim() };
}

export async function saveJobSearchPreferences(
  root: string,
  updates: Partial<JobSearchPreferences>,
): Promise<JobSearchPreferences> {
  // The updates come last and win; stored members that they don't mention are kept.
  const merged = { ...(await getSavedJobSearchPreferences(root)), ...updates };
  await writePrivateFile(preferencesFile(root), JSON.stringify(merged));
  return merged;
}

/** A stored analysis. It can be made again, so one that cannot be read counts as missing. */
export async function readProfile(file: string): Promise<UnreadMembers<StoredProfile>> {
  return membersOf((await readJsonFile(file).catch(() => null)) as Unread<StoredProfile>);
}

/**
 * The current résumé is just an id in a file of its own, so switching never touches the résumés
 * themselves.
 */
function makeCurrent(root: string, id: string): Promise<void> {
  return writePrivateFile(currentResumeFile(root), JSON.stringify({ id }));
}

async function findIdentical(root: string, extension: string, bytes: Buffer): Promise<SavedResume | null> {
  for (const record of await recordsAt<SavedResume>(resumesFolder(root))) {
    // The extension is compared first, which spares reading the files of another type.
    if (record.extension === extension && (await readDocumentBytes(root, record.id))?.equals(bytes))
      return record;
  }
  return null;
}

async function readText(bytes: Buffer, extension: string): Promise<string> {
  // With `fatal`, bytes that aren't UTF-8 throw instead of turning into replacement characters
  // that would be stored as the résumé's text.
  if (extension === '.txt') return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  if (extension === '.docx') return extractDocxText(bytes);
  // Only PDF is left here, as `saveResume` has already refused other extensions. The signature is
  // checked before the extraction starts.
  if (!isPdf(bytes)) throw new Error('Invalid PDF file.');
  return extractPdfText(bytes);
}
