import { type LimitsOf, limitsWithin, membersOf } from '../checks.ts';

const CEILINGS = { count: 4, totalBytes: 3 * 1024 * 1024, textChars: 120_000 } as const;

/** Attachments of one message, the bytes of all its images together, and the text of each document. */
export type ChatAttachmentPolicy = LimitsOf<typeof CEILINGS>;

export function validateChatAttachmentPolicy(value: unknown): ChatAttachmentPolicy {
  return limitsWithin(CEILINGS, value, 'Invalid attachment policy.');
}

/** Returns the same list, or throws when it is more than may be sent. */
export function validatePreparedAttachments<Item>(
  items: readonly Item[],
  policy: ChatAttachmentPolicy,
): readonly Item[] {
  const limits = validateChatAttachmentPolicy(policy);
  if (!Array.isArray(items) || items.length > limits.count) {
    throw new Error('The attachment count exceeds the current limit.');
  }
  let imageBytes = 0;
  for (const item of items) {
    const { text, imageDataUrl } = membersOf(item);
    if (typeof text === 'string' && text.length > limits.textChars) {
      throw new Error('Attachment text exceeds the current limit.');
    }
    if (typeof imageDataUrl === 'string') imageBytes += decodedBytes(imageDataUrl);
    if (imageBytes > limits.totalBytes) throw new Error('Attachment images exceed the current size limit.');
  }
  return items;
}

function decodedBytes(dataUrl: string): number {
  const base64 = dataUrl.split(',', 2)[1] ?? '';
  const padding = base64.endsWith('==') ? 2 : Number(base64.endsWith('='));
  return Math.floor((base64.length * 3) / 4) - padding;
}
