import type { ContentPublishing } from '../providers/contract.ts';
import { loadContentDocument, saveContentDocument } from './content-document.ts';
import { loadContentImage } from './content-media.ts';
import {
  expandApprovedMediaArguments,
  mediaApprovalBody,
  providerMediaContext,
  providerMediaFeedback,
  providerMediaPrerequisite,
  sourceAfterMediaUpload,
} from './provider-media.ts';
import {
  providerPublicationContext,
  providerPublishingFeedback,
  providerPublishingReview,
} from './provider-publishing.ts';

/** The saved documents of a profile, and all that is special about publishing them through a connected app. */
export function createContentPublishing(rootDir: string): ContentPublishing {
  const content: ContentPublishing = {
    loadContentDocument: (id) => loadContentDocument(rootDir, id),
    saveContentDocument: (input) => saveContentDocument(rootDir, input),
    loadContentImage: (asset) => loadContentImage(rootDir, asset),
    providerMediaContext,
    providerPublicationContext,
    providerPublishingFeedback,
    providerMediaPrerequisite,
    providerMediaFeedback,
    providerPublishingReview,
    mediaApprovalBody: (call) => mediaApprovalBody(call.arguments, call.source),
    expandApprovedMediaArguments: (call) => expandApprovedMediaArguments(content, call),
    sourceAfterMediaUpload: (call, result) => sourceAfterMediaUpload(content, call, result),
  };
  return Object.freeze(content);
}
