import type { AIOperation, AIOperationFacts } from '#shared/ai/operations.ts';
import type { AIReply } from '#shared/ai/replies/replies.ts';
import { listOf, membersOf } from '#shared/checks.ts';
import type { AskOperation } from './ask-operation.ts';

/**
 * Questions whose answer is acted upon at once. They never fail: without an answer that can be trusted, the caller
 * gets the one that does no harm.
 */
export interface SafeAnswers {
  classifyFormWithAI(
    evidence: AIOperationFacts<'classifyFormWithAI'>,
  ): Promise<AIReply<'classifyFormWithAI'>>;
  interpretVoiceApproval(
    facts: AIOperationFacts<'interpretVoiceApproval'>,
  ): Promise<AIReply<'interpretVoiceApproval'>>;
  interpretDictationCommand(text: string): Promise<AIReply<'interpretDictationCommand'>>;
  classifyCookieSites(facts: AIOperationFacts<'classifyCookieSites'>): Promise<unknown>;
  chooseCookieConsentControl(facts: AIOperationFacts<'chooseCookieConsentControl'>): Promise<unknown>;
  classifyCookieRoles(facts: AIOperationFacts<'classifyCookieRoles'>): Promise<unknown>;
  interpretCookieInstruction(facts: AIOperationFacts<'interpretCookieInstruction'>): Promise<unknown>;
}

export function createSafeAnswers(ask: AskOperation): SafeAnswers {
  return {
    classifyFormWithAI: ({ title, headings, fields }) =>
      ask('classifyFormWithAI', { title, headings, fields }).catch(() => ({
        ok: false,
        error: 'Could not identify this form safely.',
      })),

    interpretVoiceApproval: ({ message, proposal }) =>
      ask('interpretVoiceApproval', { message, proposal }).catch(() => ({
        decision: 'unclear',
        confidence: 0,
      })),

    interpretDictationCommand: (text) =>
      ask('interpretDictationCommand', text).catch(() => ({
        action: 'insert_text',
        confidence: 0,
        reason: 'No submit action was confirmed.',
      })),

    classifyCookieSites: ({ policy, sites }) => dataOf('classifyCookieSites', { policy, sites }),
    chooseCookieConsentControl: ({ dialogText, controls }) =>
      dataOf('chooseCookieConsentControl', { dialogText, controls }),
    classifyCookieRoles: ({ site, names, traits }) =>
      dataOf('classifyCookieRoles', { site, names, ...(listOf(traits).length > 0 && { traits }) }),
    interpretCookieInstruction: ({ message, current }) =>
      dataOf('interpretCookieInstruction', { message, current }),
  };

  /** The answer's data. Null unless the service vouches for it. */
  async function dataOf<Operation extends AIOperation>(
    operation: Operation,
    facts: AIOperationFacts<Operation>,
  ): Promise<unknown> {
    const { ok, data } = membersOf(
      (await ask(operation, facts).catch(() => null)) as { ok?: unknown; data?: unknown } | null,
    );
    return ok === true ? (data ?? null) : null;
  }
}
