// What requests to Drive, Docs and Sheets must look like, so that the user never approves one that cannot work.
import { randomBytes } from 'node:crypto';

import {
  isFilledText,
  isOneOf,
  isRecord,
  type JsonRecord,
  listOf,
  matches,
  membersOf,
  type Unread,
} from '#shared/checks.ts';
import type { DocumentUpload } from '#shared/programs/program-answer.ts';

export const DRIVE_UPLOAD_PATH = '/upload/drive/v3/files';

const isDriveId = (id: unknown): id is string => matches(id, /^[\w-]+$/);

/** The upload that makes a document of HTML. */
export function googleDocumentImportBody(body: unknown): {
  readonly contentType: string;
  readonly text: string;
} {
  const { metadata, contentType, content } = membersOf(body as Unread<DocumentUpload>);
  const { mimeType, name, parents = ['root'] } = membersOf(metadata);
  const isDocument = mimeType === 'application/vnd.google-apps.document' && isFilledText(name);
  const hasOneFolder = listOf(parents).length === 1 && listOf(parents).every(isDriveId);
  if (!isDocument || !hasOneFolder || contentType !== 'text/html' || !isFilledText(content)) {
    throw new Error(
      'Google Docs import requires a document name and HTML content; an explicit destination must contain one verified folder ID.',
    );
  }
  const boundary = `orvanta-${randomBytes(16).toString('hex')}`;
  const part = (type: string, text: string) =>
    `--${boundary}\r\nContent-Type: ${type}; charset=UTF-8\r\n\r\n${text}\r\n`;
  return {
    contentType: `multipart/related; boundary=${boundary}`,
    text: `${part('application/json', JSON.stringify(metadata))}${part('text/html', content)}--${boundary}--\r\n`,
  };
}

/** The folders that a read of Drive has shown to exist. */
export function driveFolderIds(data: unknown): string[] {
  const { files } = membersOf(data);
  return (Array.isArray(files) ? files.slice(0, 1000) : [data])
    .map(membersOf)
    .flatMap(({ id, mimeType }) =>
      mimeType === 'application/vnd.google-apps.folder' && isDriveId(id) ? id : [],
    );
}

const RANGE_FIELDS = ['range', 'majorDimension', 'values'];

const hasOnly = (record: JsonRecord, fields: readonly string[]) =>
  Object.keys(record).every((name) => fields.includes(name));
const isCell = (cell: unknown) => cell === null || typeof cell !== 'object';

function isValueRange(range: unknown): range is JsonRecord {
  return (
    isRecord(range) &&
    hasOnly(range, RANGE_FIELDS) &&
    (!range.majorDimension || isOneOf(range.majorDimension, ['ROWS', 'COLUMNS'])) &&
    Array.isArray(range.values) &&
    range.values.every((row) => Array.isArray(row) && row.every(isCell))
  );
}

interface SheetsWrite {
  readonly path: RegExp;
  readonly fields: readonly string[];
  readonly isValid: (body: JsonRecord) => boolean;
  readonly refusal: string;
}

/** The writes of Google Sheets that a program may make. The first whose path fits decides. */
const SHEETS_WRITES: readonly SheetsWrite[] = [
  {
    path: /\/values:batchUpdate$/,
    fields: [
      'valueInputOption',
      'data',
      'includeValuesInResponse',
      'responseValueRenderOption',
      'responseDateTimeRenderOption',
    ],
    isValid: ({ valueInputOption, data }: JsonRecord) =>
      isOneOf(valueInputOption, ['RAW', 'USER_ENTERED']) &&
      listOf(data).length > 0 &&
      listOf(data).every((range) => isValueRange(range) && isFilledText(range.range)),
    refusal:
      'Sheets values:batchUpdate requires valueInputOption and data containing actual cell ranges and values.',
  },
  {
    path: /:batchUpdate$/,
    fields: ['requests', 'includeSpreadsheetInResponse', 'responseRanges', 'responseIncludeGridData'],
    isValid: ({ requests }: JsonRecord) => listOf(requests).length > 0,
    refusal:
      'Sheets :batchUpdate requires real spreadsheet requests. For cell values use /values:batchUpdate with valueInputOption and data.',
  },
  {
    path: /\/values\/[^/]+$/,
    fields: RANGE_FIELDS,
    isValid: isValueRange,
    refusal: 'Sheets value updates require an actual values array.',
  },
];

export function validateGoogleSheetsRequest(method: string, path: string, body: unknown): void {
  if (!['POST', 'PUT', 'PATCH'].includes(method) || !path.startsWith('/v4/spreadsheets/')) return;
  const form = SHEETS_WRITES.find((write) => write.path.test(path));
  if (!form) return;
  if (!form.isValid(membersOf(body))) throw new Error(form.refusal);
  if (hasOnly(membersOf(body), form.fields)) return;
  throw new Error(
    'The Sheets request body contains unsupported fields. Send only documented API fields with the actual update; the host handles preview and approval.',
  );
}
