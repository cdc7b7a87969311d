import type { Page } from 'playwright-core';

import type { KeptPicture } from '#shared/providers/tools.ts';
import type { RunPlanStep } from '../browser/contract.ts';
import type { ApplicationDraft } from './forms/application-draft.ts';
import type { InspectForm } from './forms/form-inspection.ts';

export type { ChatDocuments } from './chat-documents.ts';
export { isPdf } from './file-signatures.ts';
export * from './forms/application-page.ts';
export * from './library/contact-profile.ts';
export * from './library/resume-evidence.ts';
export {
  getResume,
  getSavedJobSearchPreferences,
  latestResumeSummary,
  type Resume,
  readProfile,
  resumeProfileFile,
  type StoredProfile,
  saveJobSearchPreferences,
  saveResume,
} from './library/resume-store.ts';
export { writePrivateFile } from './library/store-file.ts';
export {
  ATTACHMENT_TOO_LONG,
  CHAT_ATTACHMENT_MAX_BYTES,
  prepareChatAttachments,
  requireChatAttachmentPolicy,
  supportedChatAttachmentTypes,
} from './prepare-attachments.ts';
export { extractPdfPages, type PdfPages } from './text-extraction/document-text.ts';

export interface Documents {
  /** What a form asks for, by its evidence. All callers share one cache of classifications. */
  readonly inspectForm: InspectForm;
  beginApplicationDraft(page: Page): Promise<ApplicationDraft>;
  /** Keeps a picture for a conversation to show. Null for one that cannot be shown. */
  keepPicture(imageBase64: string, mimeType: string): Promise<KeptPicture | null>;
  /** What browser plans do with the saved résumé, by their operations. */
  readonly planSteps: Readonly<Record<string, RunPlanStep>>;
}
