import type { AIOperationFacts } from '#shared/ai/operations.ts';
import type { AIReply } from '#shared/ai/replies/replies.ts';
import { pick } from '#shared/checks.ts';
import { failureFacts } from '#shared/coded-error.ts';
import type { AskOperation } from './ask-operation.ts';

/** Why a text was not rewritten. Nothing of the text or of the service's words gets into it. */
export type WritingFailure =
  | { readonly kind: 'unauthorized' | 'unavailable' }
  | {
      readonly kind: 'quota';
      readonly scope: 'daily' | 'burst' | 'service';
      readonly retryAfterSeconds?: number;
    };

export type RewriteWriting = (
  facts: AIOperationFacts<'rewriteWritingWithAI'>,
) => Promise<AIReply<'rewriteWritingWithAI'> | { readonly ok: false; readonly failure: WritingFailure }>;

const STYLE = ['locale', 'language', 'perspective', 'tone', 'length', 'instruction', 'room'] as const;

export function createRewriteWriting(ask: AskOperation): RewriteWriting {
  return async ({ action, text, ...style }) => {
    const given = Object.entries(pick(style, STYLE)).filter(([, value]) => value);
    try {
      return await ask('rewriteWritingWithAI', { action, text, ...Object.fromEntries(given) });
    } catch (error) {
      return { ok: false, failure: writingFailure(error) };
    }
  };
}

export function writingFailure(error: unknown): WritingFailure {
  const { code, status, scope, retryAfterSeconds } = failureFacts(error);
  const wait = retryAfterSeconds ? { retryAfterSeconds } : {};
  if (code === 'WRITING_QUOTA_EXCEEDED') {
    return { kind: 'quota', scope: scope === 'daily' ? 'daily' : 'burst', ...wait };
  }
  if (status === 429) return { kind: 'quota', scope: 'service', ...wait };
  return { kind: status === 401 || status === 403 ? 'unauthorized' : 'unavailable' };
}
