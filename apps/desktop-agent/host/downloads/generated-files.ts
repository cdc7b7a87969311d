// Saving what the application itself has made. Only content of the expected type is written, never over another file.
import { mkdir, writeFile } from 'node:fs/promises';
import { isAbsolute, join, parse } from 'node:path';

import { matches, membersOf, textOf } from '#shared/checks.ts';
import { errorCode } from '#shared/coded-error.ts';
import type { ResearchReportFile } from '#shared/downloads/contract.ts';
import { cutToBytes } from './download-paths.ts';

const LARGEST_IMAGE = 20 * 1024 * 1024;
export const DOCX_MIME_TYPE = 'application/vnd.openxmlformats-officedocument.wordprocessingml.document';
const SMALLEST_IMAGE = 12;
const LARGEST_REPORT = 1_400_000;
const MOST_NAMES = 100;
const LONGEST_TITLE = 120;
/**
 * The longest part of a file's name that is made from a title. It leaves room for what follows it in a name
 * of 255.
 */
const LONGEST_TITLE_BYTES = 200;

/** How each kind of image begins, in hexadecimal. */
const IMAGE_SIGNATURES = { png: /^89504e470d0a1a0a/, jpg: /^ffd8ff/, webp: /^52494646.{8}57454250/ };

/** Checked content, and the cleaned name that it is to have. */
export interface GeneratedFile {
  readonly bytes: Uint8Array;
  readonly stem: string;
  readonly extension: string;
}

interface GivenImage {
  readonly bytes: unknown;
  readonly filename: unknown;
}

/** Checks an image to be saved. Its bytes decide the extension, whatever the name says. */
export function generatedImagePayload(image: GivenImage): GeneratedFile | undefined {
  const { bytes, filename }: Partial<GivenImage> = membersOf(image);
  if (!(bytes instanceof Uint8Array) || bytes.length < SMALLEST_IMAGE || bytes.length > LARGEST_IMAGE)
    return undefined;
  const head = Buffer.from(bytes.subarray(0, SMALLEST_IMAGE)).toString('hex');
  const [extension] = Object.entries(IMAGE_SIGNATURES).find(([, signature]) => signature.test(head)) ?? [];
  return extension ? { bytes, stem: cleanStem(filename, 80) || 'social-draft', extension } : undefined;
}

export function researchReportPayload(report: ResearchReportFile): GeneratedFile | undefined {
  const { data, mimeType, filename } = membersOf(report);
  if (mimeType !== DOCX_MIME_TYPE || !matches(data, /^[A-Za-z0-9+/]+={0,2}$/)) return undefined;
  const bytes = Buffer.from(data, 'base64');
  if (bytes.length > LARGEST_REPORT || bytes.toString('latin1', 0, 2) !== 'PK') return undefined;
  return { bytes, stem: cleanStem(filename, 100) || 'research-report', extension: 'docx' };
}

function cleanStem(filename: unknown, longest: number): string {
  return parse(textOf(filename))
    .name.replaceAll(/[^\w.-]+/g, '-')
    .replaceAll(/^[.-]+|[.-]+$/g, '')
    .slice(0, longest);
}

/** Writes the file under the first of its names that is free. Undefined when all of them are taken. */
export async function writeGeneratedFile(
  folder: string,
  { bytes, stem, extension }: GeneratedFile,
): Promise<{ path: string; filename: string } | undefined> {
  if (!isAbsolute(folder)) return undefined;
  await mkdir(folder, { recursive: true });
  for (let number = 1; number <= MOST_NAMES; number++) {
    const filename = `${stem}${number === 1 ? '' : `-${number}`}.${extension}`;
    const path = join(folder, filename);
    try {
      await writeFile(path, bytes, { flag: 'wx', mode: 0o600 });
      return { path, filename };
    } catch (error) {
      if (errorCode(error) !== 'EEXIST') throw error;
    }
  }
  return undefined;
}

/** The name of a saved PDF, such as `Weekly-plan-2025-03-02-090507-042Z-1.pdf`. */
export function pdfDownloadFilename(title: string, sequence: number, now = new Date()): string {
  const name = (title.trim().slice(0, LONGEST_TITLE) || 'Task report')
    .normalize('NFKC')
    .replaceAll(/[<>:"/\\|?*\p{Cc}\s-]+/gu, '-')
    .replaceAll(/^[._-]+|[._-]+$/g, '');
  const time = now.toISOString().replaceAll(':', '').replaceAll(/[T.]/g, '-');
  return `${cutToBytes(name, LONGEST_TITLE_BYTES) || 'Task-response'}-${time}-${sequence.toString(36)}.pdf`;
}
