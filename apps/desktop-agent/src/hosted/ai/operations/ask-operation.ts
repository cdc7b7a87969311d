import type { AIOperation, AIOperationFacts } from '#shared/ai/operations.ts';
import { type JsonRecord, membersOf } from '#shared/checks.ts';
import type { RequestAIOperation } from '../call/operation-call.ts';

/** Asks an operation that answers with a record. What its members hold, the caller checks. */
export type AskOperation = <Operation extends AIOperation>(
  operation: Operation,
  facts: AIOperationFacts<Operation>,
) => Promise<JsonRecord>;

export function createAskOperation(requestAIOperation: RequestAIOperation): AskOperation {
  return async (operation, facts) => membersOf(await requestAIOperation(operation, facts));
}

/** Asks an operation that answers with a text; empty when there is nothing to say. */
export type AskForText = <Operation extends AIOperation>(
  operation: Operation,
  facts: AIOperationFacts<Operation>,
) => Promise<string>;

export function createAskForText(requestAIOperation: RequestAIOperation): AskForText {
  return async (operation, facts) => {
    const result = await requestAIOperation(operation, facts);
    return typeof result === 'string' ? result : '';
  };
}
