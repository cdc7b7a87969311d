import type { AnsweredOperation, AnswerOperation, OperationReply } from './operation.ts';

export type ScriptedReply = OperationReply | AnswerOperation;

/** Replies that a test laid ready. Whatever has none is answered by `otherwise`. */
export function createScriptedReplies(otherwise: AnswerOperation) {
  const scripts = new Map<AnsweredOperation, readonly ScriptedReply[]>();

  /** The replies are given in their order; the last one goes on. */
  function reply(operation: AnsweredOperation, ...replies: readonly ScriptedReply[]): void {
    scripts.set(operation, replies);
  }

  const answer: AnswerOperation = (question) => {
    const [next, ...later] = scripts.get(question.operation) ?? [];
    if (!next) return otherwise(question);
    if (later.length > 0) scripts.set(question.operation, later);
    return typeof next === 'function' ? next(question) : next;
  };

  return Object.freeze({ reply, answer });
}
