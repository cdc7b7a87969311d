import { isRecord } from '#shared/checks.ts';
import {
  type ChatAttachmentPolicy,
  validateChatAttachmentPolicy,
} from '#shared/policy/chat-attachment-policy.ts';
import { createSingleFlight } from '#shared/single-flight.ts';

const FRESH_MS = 60_000;

export interface AttachmentPolicySource {
  /** The limits that hold now, or null. */
  current(): ChatAttachmentPolicy | null;
  /** Asks for the limits when they are missing or no longer fresh. It never fails. */
  refresh(): Promise<void>;
}

export function createAttachmentPolicy(
  fetchPolicy: () => Promise<unknown>,
  now: () => number = Date.now,
): AttachmentPolicySource {
  let limits: ChatAttachmentPolicy | null = null;
  let expiresAt = 0;
  let freshUntil = 0;

  const current = () => (now() < expiresAt ? limits : null);

  const ask = createSingleFlight(async () => {
    try {
      const answer = await fetchPolicy();
      if (!isRecord(answer) || answer.ok !== true) throw new Error('Attachment settings unavailable.');
      limits = validateChatAttachmentPolicy(answer.policy);
      expiresAt = Number.isFinite(answer.expiresAt) ? Number(answer.expiresAt) : 0;
      freshUntil = now() + FRESH_MS;
    } catch {
      limits = null;
    }
  });

  return Object.freeze({
    current,
    async refresh() {
      if (!current() || now() >= freshUntil) await ask();
    },
  });
}
