import type { AIOperation } from '#shared/ai/operations.ts';
import { validateAIOperationFacts, validatePersonalAgentProfile } from '#shared/ai/validate-operation.ts';
import { membersOf, withoutAbsent } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { RequireAccess } from '../accounts/require-access.ts';
import type { Reply, Routes, ServiceRequest } from '../http/route.ts';
import type { AnswerOperation, OperationQuestion, OperationReply } from './operation.ts';
import {
  createGrowingText,
  HEARTBEAT_MS,
  isFailure,
  operationEvents,
  settlesWithin,
} from './operation-events.ts';
import { refuseOperation } from './refuse-operation.ts';

export function operationRoutes(requireAccess: RequireAccess, answer: AnswerOperation): Routes {
  return { 'POST /ai/operations/*': requireAccess(answerOperation) };

  async function answerOperation(request: ServiceRequest): Promise<Reply> {
    const question = readQuestion(request);
    if (!question) return refuseOperation(NOT_UNDERSTOOD);
    const text = createGrowingText();
    const reply = answerSafely({ ...question, tell: text.tell });
    // A quick refusal is a status of its own. Later on the stream has begun and brings it.
    await settlesWithin(Promise.race([reply, text.begun]), HEARTBEAT_MS);
    if (await settlesWithin(reply, 0)) {
      const settled = await reply;
      if (isFailure(settled)) return refuseOperation(settled);
    }
    return {
      status: 200,
      headers: { 'content-type': 'text/event-stream', 'cache-control': 'no-store' },
      stream: operationEvents(question.operation, reply, text),
    };
  }

  async function answerSafely(question: OperationQuestion): Promise<OperationReply> {
    try {
      return await answer(question);
    } catch (error) {
      const message = errorMessage(error) || 'The operation failed.';
      if (!question.signal.aborted) console.warn(`[hosted service] ${question.operation}: ${message}`);
      return { status: 503, error: { message, code: 'AI_SERVICE_UNAVAILABLE', retryable: true } };
    }
  }
}

const NOT_UNDERSTOOD = {
  status: 400,
  error: { message: 'The service does not know this operation or its facts.', code: 'AI_REQUEST_INVALID' },
};

function readQuestion({ path, body, signal }: ServiceRequest): OperationQuestion | undefined {
  const operation = decodeURIComponent(path.replace(/^.*\//, ''));
  const { schemaVersion, facts, agentId, automationId, personalAgentProfile } = membersOf(body);
  const isUnderstood =
    schemaVersion === 1 &&
    validateAIOperationFacts(operation, facts) &&
    validatePersonalAgentProfile(personalAgentProfile);
  if (!isUnderstood) return undefined;
  return {
    ...withoutAbsent({ agentId, automationId, personalAgentProfile }),
    operation: operation as AIOperation,
    facts,
    signal,
  };
}
