import type { AIOperation, AIOperationFacts } from '#shared/ai/operations.ts';
import { type AIReply, parseReply } from '#shared/ai/replies/replies.ts';
import { onlyText } from '#shared/checks.ts';
import type { RequestAIOperation } from '../call/operation-call.ts';

/** Asks an operation that answers with a record, and gives that as the operation's schema has it. */
export type AskOperation = <Operation extends AIOperation>(
  operation: Operation,
  facts: AIOperationFacts<Operation>,
) => Promise<AIReply<Operation>>;

export function createAskOperation(requestAIOperation: RequestAIOperation): AskOperation {
  return async (operation, facts) => parseReply(operation, await requestAIOperation(operation, facts));
}

/** Asks an operation that answers with a text; empty when there is nothing to say. */
export type AskForText = <Operation extends AIOperation>(
  operation: Operation,
  facts: AIOperationFacts<Operation>,
) => Promise<string>;

export function createAskForText(requestAIOperation: RequestAIOperation): AskForText {
  return async (operation, facts) => onlyText(await requestAIOperation(operation, facts));
}
