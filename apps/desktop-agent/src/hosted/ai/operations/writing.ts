import type { AIOperationFacts } from '#shared/ai/operations.ts';
import { pick } from '#shared/checks.ts';
import { failureFacts } from '#shared/coded-error.ts';
import type { RewriteReply, WritingFailure } from '#shared/writing/contract.ts';
import type { AskOperation } from './ask-operation.ts';

export type RewriteWriting = (facts: AIOperationFacts<'rewriteWritingWithAI'>) => Promise<RewriteReply>;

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
