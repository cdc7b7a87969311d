import type { JsonRecord } from '#shared/checks.ts';
import type { PreparedChatAttachment } from '#shared/turns/attachments.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';

/** What a turn needs of the user's files, and of the places where documents are published. */
export interface ChatDocuments {
  /** Reads what came with a message. Fails with the reason when a file is none that can be read. */
  prepareChatAttachments(attachments: unknown): Promise<PreparedChatAttachment[]>;
  /** Keeps the files as they were sent, in place of the conversation's earlier ones. */
  writeChatAttachments(threadId: string, attachments: unknown): Promise<void>;
  /** Without a conversation: those of all. */
  clearChatAttachments(threadId?: string): Promise<void>;
  /** Publishes only what the user saw. */
  executeWordpressPublish(plan: JsonRecord, options: { readonly approved: true }): Promise<TaskExecution>;
}

/** For as long as no file can be read. The page takes none either: see `refuseFiles` there. */
export const noChatDocuments: ChatDocuments = Object.freeze({
  async prepareChatAttachments(attachments) {
    if (Array.isArray(attachments) && attachments.length > 0) throw new Error('Files cannot be read.');
    return [];
  },
  async writeChatAttachments() {},
  async clearChatAttachments() {},
  async executeWordpressPublish() {
    throw new Error('Publishing is not available.');
  },
} satisfies ChatDocuments);
