// Turns files into what the AI can be given: pictures stay pictures, documents become text.
import { posix } from 'node:path';

import { isRecord, textOf } from '#shared/checks.ts';
import { codedError } from '#shared/coded-error.ts';
import type { ChatAttachmentPolicy } from '#shared/policy/chat-attachment-policy.ts';
import type { PreparedChatAttachment } from '#shared/turns/attachments.ts';
import { type ProductPolicy, policyUnavailable } from '../hosted/policy/product-policy.ts';
import { holdsAt, isPdf, isPng } from './file-signatures.ts';
import { extractDocxText, extractPdfText } from './text-extraction/document-text.ts';

/**
 * Asking for this one method lets a caller pass any object that has it.
 */
type PolicyReader = Pick<ProductPolicy, 'getDesktopProductPolicy'>;

/**
 * This cap holds even where the policy allows more files.
 */
export const CHAT_ATTACHMENT_MAX_COUNT = 4;
/**
 * A multiple of three, so the largest file fills its base64 exactly, without padding.
 */
export const CHAT_ATTACHMENT_MAX_BYTES = 3 * 1024 * 1024;
/** The code of an error for a file that is too long. It is fine in itself, and would be refused again. */
export const ATTACHMENT_TOO_LONG = 'ATTACHMENT_TOO_LONG';

const DOCX = 'application/vnd.openxmlformats-officedocument.wordprocessingml.document';

export const supportedChatAttachmentTypes = [
  { extension: '.pdf', mimeType: 'application/pdf' },
  { extension: '.docx', mimeType: DOCX },
  { extension: '.txt', mimeType: 'text/plain' },
  { extension: '.csv', mimeType: 'text/csv' },
  { extension: '.png', mimeType: 'image/png' },
  { extension: '.jpg', mimeType: 'image/jpeg' },
  { extension: '.jpeg', mimeType: 'image/jpeg' },
  { extension: '.webp', mimeType: 'image/webp' },
] as const;

/**
 * Keyed by MIME type. A type that is missing here is treated as a document and goes to text
 * extraction.
 */
const IMAGES: Readonly<Partial<Record<string, { name: string; isValid(bytes: Buffer): boolean }>>> = {
  'image/png': { name: 'PNG', isValid: isPng },
  'image/jpeg': {
    name: 'JPEG',
    // Both ends are checked, so a JPEG that was cut short is refused although it starts correctly.
    isValid: (bytes) => holdsAt(bytes, 0, '\xff\xd8') && holdsAt(bytes, bytes.length - 2, '\xff\xd9'),
  },
  'image/webp': {
    name: 'WebP',
    // The length test comes first because reading the size field of a shorter buffer would throw.
    // That field counts what follows the first 8 bytes, so a file of 1000 bytes must state 992.
    isValid: (bytes) =>
      bytes.length >= 20 &&
      holdsAt(bytes, 0, 'RIFF') &&
      bytes.readUInt32LE(4) === bytes.length - 8 &&
      ['WEBPVP8 ', 'WEBPVP8L', 'WEBPVP8X'].some((kind) => holdsAt(bytes, 8, kind)),
  },
};

/**
 * Throws when no policy is loaded, so callers never go on with missing limits.
 */
export function requireChatAttachmentPolicy(productPolicy: PolicyReader): ChatAttachmentPolicy {
  const limits = productPolicy.getDesktopProductPolicy()?.chatAttachments;
  if (!limits) throw policyUnavailable('Refresh attachment settings before attaching files.');
  return limits;
}

/** Reads the files of a message. Fails with the first thing that is wrong with one of them, in words for the user. */
export async function prepareChatAttachments(
  attachments: unknown,
  productPolicy: PolicyReader,
): Promise<PreparedChatAttachment[]> {
  // A message without files returns before the policy is needed, and so works while none is
  // loaded. Any other value that is not an array fails below.
  if (!attachments || (Array.isArray(attachments) && attachments.length === 0)) return [];
  const { count, totalBytes, textChars } = requireChatAttachmentPolicy(productPolicy);
  // The lower limit wins: a policy count of 2 refuses the third file, a count of 10 still refuses
  // the fifth.
  if (!Array.isArray(attachments) || attachments.length > Math.min(count, CHAT_ATTACHMENT_MAX_COUNT)) {
    throw new Error(`Attach between one and ${count} supported files.`);
  }
  const prepared: PreparedChatAttachment[] = [];
  let total = 0;
  // Files are handled one after another, so the error that surfaces belongs to the earliest bad
  // file and only one document is being extracted at a time.
  for (const [index, attachment] of attachments.entries()) {
    const file = decodeAttachment(attachment, index + 1);
    const { filename, mimeType, bytes } = file;
    // Counts decoded bytes, not base64 characters, and stops before the file that exceeds the
    // total is parsed.
    total += bytes.length;
    if (total > totalBytes)
      throw new Error(`Attachments must total ${totalBytes.toLocaleString()} bytes or less.`);
    const image = IMAGES[mimeType];
    if (image && !image.isValid(bytes)) throw new Error(`“${filename}” is not a valid ${image.name} image.`);
    // Each result carries either a picture or text. The data URL is encoded again from the checked
    // bytes.
    const content = image
      ? { imageDataUrl: `data:${mimeType};base64,${bytes.toString('base64')}` }
      : { text: await extractDocumentText(file, textChars) };
    prepared.push({ filename, mimeType, ...content });
  }
  return prepared;
}

/**
 * Name, declared type and size agree by now, but whether the bytes really are of that type is
 * still to be checked.
 */
interface DecodedFile {
  readonly filename: string;
  readonly mimeType: string;
  readonly bytes: Buffer;
}

/**
 * The number counts from one and identifies the file in the message about its type.
 */
function decodeAttachment(attachment: unknown, number: number): DecodedFile {
  if (!isRecord(attachment)) throw new Error('An attachment is invalid.');
  // Backslashes are turned first so that Windows folders are dropped too: `C:\in\a.PDF` becomes
  // `a.PDF`. The cut comes before the extension is read, so a longer name loses its extension and
  // is refused.
  const filename = posix.basename(textOf(attachment.filename).replaceAll('\\', '/')).slice(0, 160);
  const named = posix.extname(filename).toLowerCase();
  const mimeType = supportedChatAttachmentTypes.find(({ extension }) => extension === named)?.mimeType;
  // The extension decides, and the declared type must match it: a `.csv` sent as text/plain is
  // refused.
  if (!mimeType || attachment.mimeType !== mimeType) {
    throw new Error(`Attachment ${number} has an unsupported file type.`);
  }
  // Without a match both values are missing, and the comparison below fails. Parameters such as a
  // charset don't match either.
  const [, declared, payload = ''] =
    /^data:([^;,]+);base64,([A-Za-z0-9+/]*={0,2})$/.exec(textOf(attachment.dataUrl)) ?? [];
  if (declared !== mimeType) throw new Error(`“${filename}” could not be read as ${mimeType}.`);
  // Checked before decoding, so an oversized payload takes no second buffer. Four characters hold
  // three bytes, which makes the limit 4,194,304 characters.
  if (!payload || payload.length % 4 !== 0 || payload.length > (CHAT_ATTACHMENT_MAX_BYTES / 3) * 4) {
    throw new Error(`“${filename}” is empty or larger than 3 MB.`);
  }
  const bytes = Buffer.from(payload, 'base64');
  // A missing size becomes NaN, which equals nothing, and is refused as well.
  if (bytes.length !== Number(attachment.size)) throw new Error(`“${filename}” has an invalid size.`);
  return { filename, mimeType, bytes };
}

async function extractDocumentText(file: DecodedFile, textChars: number): Promise<string> {
  // NUL characters go before trimming, so a file of only those and blanks counts as empty.
  const text = (await rawText(file)).replaceAll('\0', '').trim();
  if (!text) {
    throw new Error(`No readable text was found in “${file.filename}”. Scanned PDFs are not supported yet.`);
  }
  // The limit is for each file, in UTF-16 units. Longer text is refused, never shortened.
  if (text.length > textChars) {
    throw codedError(
      ATTACHMENT_TOO_LONG,
      `“${file.filename}” contains more than ${textChars.toLocaleString()} characters of text.`,
    );
  }
  return text;
}

async function rawText({ filename, mimeType, bytes }: DecodedFile): Promise<string> {
  if (mimeType === 'application/pdf') {
    if (!isPdf(bytes)) throw new Error(`“${filename}” is not a valid PDF.`);
    return extractPdfText(bytes);
  }
  // Plain text and CSV end here. Invalid UTF-8 throws instead of turning into replacement
  // characters.
  if (mimeType !== DOCX) return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  // A DOCX is a ZIP archive, which starts with these letters. The parser judges the rest.
  if (!holdsAt(bytes, 0, 'PK')) throw new Error(`“${filename}” is not a valid DOCX file.`);
  return extractDocxText(bytes);
}
