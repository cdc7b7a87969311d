import type { PolicySection } from '#shared/app/contract.ts';
import { FILE_TYPES, inferredFileType } from '#shared/text/file-encoding.ts';

export type FeedbackPolicy = PolicySection<'taskFeedback'>;

export interface FeedbackAttachment {
  readonly filename: string;
  readonly contentType: string;
  readonly content: Uint8Array;
}

/** The types of files that can go along, for the file picker. */
export const ACCEPTED_FILES = [
  ...[...FILE_TYPES.keys()].map((extension) => `.${extension}`),
  ...new Set(FILE_TYPES.values()),
].join(',');

/** Reads all of the chosen files, or fails with why one of them cannot be attached. */
export async function readFeedbackAttachments(
  chosen: readonly File[],
  attached: readonly FeedbackAttachment[],
  policy: FeedbackPolicy,
): Promise<FeedbackAttachment[]> {
  if (attached.length + chosen.length > policy.maxAttachments) {
    throw new Error(`You can upload up to ${policy.maxAttachments} files.`);
  }
  if (chosen.reduce((sum, file) => sum + file.size, totalSize(attached)) > policy.maxTotalAttachmentBytes) {
    throw new Error('Attachments exceed the current total size limit.');
  }
  return Promise.all(chosen.map((file) => readFeedbackAttachment(file, policy)));
}

async function readFeedbackAttachment(file: File, policy: FeedbackPolicy): Promise<FeedbackAttachment> {
  const filename = (file.name || 'attachment').slice(0, 160);
  const contentType = [file.type.toLowerCase(), inferredFileType(file.name)].find((type) =>
    isAllowed(type, policy),
  );
  if (!contentType) throw new Error(`${filename} is not a supported file type.`);
  if (file.size === 0) throw new Error(`${filename} is empty.`);
  if (file.size > policy.maxAttachmentBytes) {
    throw new Error(`${filename} exceeds the ${policy.maxAttachmentBytes.toLocaleString()} byte limit.`);
  }
  return { filename, contentType, content: new Uint8Array(await file.arrayBuffer()) };
}

/** Whether the files may go along. The policy may have become stricter since they were added. */
export function fitPolicy(files: readonly FeedbackAttachment[], policy: FeedbackPolicy): boolean {
  return (
    files.length <= policy.maxAttachments &&
    totalSize(files) <= policy.maxTotalAttachmentBytes &&
    files.every(
      ({ content, contentType }) =>
        content.length <= policy.maxAttachmentBytes && isAllowed(contentType, policy),
    )
  );
}

function isAllowed(type: string | undefined, policy: FeedbackPolicy): boolean {
  return policy.contentTypes.some((allowed) => allowed === type);
}

function totalSize(files: readonly FeedbackAttachment[]): number {
  return files.reduce((sum, { content }) => sum + content.length, 0);
}
