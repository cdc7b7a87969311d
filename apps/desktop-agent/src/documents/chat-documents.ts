import { rm } from 'node:fs/promises';
import { join } from 'node:path';

import {
  readVersionedStore,
  type VersionedStoreOptions,
  writeVersionedStore,
} from '#common/storage/versioned-store.ts';
import type { PreparedChatAttachment } from '#shared/turns/attachments.ts';
import type { ProductPolicy } from '../hosted/policy/product-policy.ts';
import { validateThreadId } from '../turns/thread/thread-id.ts';
import { CHAT_ATTACHMENT_MAX_COUNT, prepareChatAttachments } from './prepare-attachments.ts';

/** What a turn needs of the user's files. */
export interface ChatDocuments {
  /** Reads what came with a message. Fails with the reason when a file is none that can be read. */
  prepareChatAttachments(attachments: unknown): Promise<PreparedChatAttachment[]>;
  /** The conversation's last files, prepared again under the present policy. */
  readChatAttachments(threadId: string): Promise<PreparedChatAttachment[]>;
  /** Keeps files that have just been prepared, as they were sent, in place of the conversation's earlier ones. */
  writeChatAttachments(threadId: string, attachments: unknown): Promise<void>;
  /** Without a conversation: those of all. An empty id is refused. */
  clearChatAttachments(threadId?: string): Promise<void>;
}

const STORE: VersionedStoreOptions<{ attachments: unknown }> = {
  version: 1,
  holds: 'tasks',
  createDefault: () => ({ attachments: [] }),
  validate({ attachments }) {
    if (!Array.isArray(attachments) || attachments.length > CHAT_ATTACHMENT_MAX_COUNT) {
      throw new Error('Invalid attachment store.');
    }
  },
};

export function createChatDocuments(
  rootDir: string,
  productPolicy: Pick<ProductPolicy, 'getDesktopProductPolicy'>,
): ChatDocuments {
  const folder = join(rootDir, 'data', 'chat-attachments');
  const fileOf = (threadId: string) => join(folder, `${validateThreadId(threadId)}.json`);
  const prepare = (attachments: unknown) => prepareChatAttachments(attachments, productPolicy);

  return Object.freeze({
    prepareChatAttachments: prepare,
    async readChatAttachments(threadId) {
      return prepare((await readVersionedStore(fileOf(threadId), STORE)).attachments);
    },
    async writeChatAttachments(threadId, attachments) {
      await writeVersionedStore(fileOf(threadId), { attachments }, STORE);
    },
    async clearChatAttachments(threadId) {
      await rm(threadId === undefined ? folder : fileOf(threadId), { recursive: true, force: true });
    },
  } satisfies ChatDocuments);
}
