import { requestPolicy } from '../../../page/utilities/request-policy.ts';
import { createAttachmentPolicy } from './attachment-policy.ts';
import { createChatAttachmentStore } from './chat-attachments.ts';

/** The files attached in this page. It has one store: every composer writes the same next message. */
export const chatAttachments = createChatAttachmentStore({
  input: document.querySelector<HTMLInputElement>('#chat-attachment-input'),
  policy: createAttachmentPolicy(() => window.OrvanApi.json('/api/config/chat-attachments')),
  requestPolicy,
});
