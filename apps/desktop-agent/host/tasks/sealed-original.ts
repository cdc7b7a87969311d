// What people have written and not sent comes back to the letter, also the password in it. The file has it masked, and
// beside that sealed as it was.
import { logFailure } from '#common/storage/storage-trouble.ts';
import { isRecord, textOf } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import type { SecureStorage } from '../profile/credentials/secure-storage.ts';

export type OpenStorage = () => Pick<SecureStorage, 'unasked'>;

/**
 * A document to be written, with its sealed original. Where nothing can be sealed now, the masked texts are all that is
 * kept.
 */
export async function withSealedOriginal<Document extends object>(
  masked: Document,
  original: Document,
  storage: OpenStorage,
): Promise<Document & { readonly sealed?: string }> {
  const text = JSON.stringify(original);
  if (text === JSON.stringify(masked)) return masked;
  try {
    return { ...masked, sealed: Buffer.from(await storage().unasked.seal(text)).toString('base64') };
  } catch (error) {
    logFailure(error);
    return masked;
  }
}

/** A document as it was written, or masked when that can't be opened now. */
export async function originalOf<Document extends object>(
  stored: Document & { readonly sealed?: unknown },
  storage: OpenStorage,
): Promise<Document> {
  if (!stored.sealed) return stored;
  try {
    const { text } = await storage().unasked.open(Buffer.from(textOf(stored.sealed), 'base64'));
    const original = parseJson(text);
    return isRecord(original) ? (original as Document) : stored;
  } catch (error) {
    logFailure(error);
    return stored;
  }
}
