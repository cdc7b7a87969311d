export {
  CHAT_ATTACHMENT_MAX_BYTES,
  isPdf,
  prepareChatAttachments,
  requireChatAttachmentPolicy,
  supportedChatAttachmentTypes,
} from './prepare-attachments.ts';
export { extractPdfPages, type PdfPages } from './text-extraction/document-text.ts';
