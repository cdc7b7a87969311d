import { Ajv } from 'ajv';

import { isRecord, type JsonRecord } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { refusedPlan } from '../conversation-plan.ts';
import type { OperationGuide } from '../guides/guide.ts';
import { guideFor } from '../guides/guides.ts';
import type { AnswerOperation, OperationQuestion, OperationReply } from '../operation.ts';
import { type ChatMessage, createChatModel, type ModelSettings } from './chat-model.ts';
import { findJson } from './find-json.ts';
import { correction, instructions } from './instructions.ts';
import { takePictures } from './pictures.ts';

/** Lets a language model answer the operations, each by its guide. A wrong form gets one chance to be mended. */
export function answerWithModel(settings: ModelSettings): AnswerOperation {
  const model = createChatModel(settings);

  return (question) =>
    question.operation === 'planConversationTurn' ? planOrExplain(question) : answer(question);

  /** The person runs the model too, and may have to look after it: a turn without a plan says what ails it. */
  async function planOrExplain(question: OperationQuestion): Promise<OperationReply> {
    try {
      const reply = await answer(question);
      return 'error' in reply ? refusedPlan(reply.error.message) : reply;
    } catch (error) {
      question.signal.throwIfAborted();
      return refusedPlan(errorMessage(error));
    }
  }

  async function answer(question: OperationQuestion): Promise<OperationReply> {
    const guide = guideFor(question);
    if (!guide) return NOT_OFFERED;
    const opening = openConversation(guide, question);
    const first = await ask(guide, opening, question.signal);
    const last = first.written
      ? first
      : await ask(guide, [...opening, ...mend(first.text, first.fault)], question.signal);
    if (!last.written) return UNUSABLE;
    return { ...guide.finish(last.written, question), usage: last.usage };
  }

  async function ask({ form }: OperationGuide, messages: readonly ChatMessage[], signal: AbortSignal) {
    const reply = await model(messages, signal);
    const written = findJson(reply.text);
    // Models like to add members of their own. Those go without a word.
    const ajv = new Ajv({ removeAdditional: true });
    const isFitting = ajv.validate(form, written) && isRecord(written);
    return { ...reply, written: isFitting ? written : undefined, fault: ajv.errorsText() };
  }
}

function openConversation(guide: OperationGuide, question: OperationQuestion): ChatMessage[] {
  const { facts, pictures } = takePictures(question.facts);
  const agent = question.personalAgentProfile as JsonRecord | undefined;
  return [
    { role: 'system', content: instructions(guide, agent) },
    {
      role: 'user',
      content: [
        { type: 'text', text: JSON.stringify(facts) },
        ...pictures.map((url) => ({ type: 'image_url', image_url: { url } }) as const),
      ],
    },
  ];
}

function mend(text: string, fault: string): ChatMessage[] {
  return [
    { role: 'assistant', content: text },
    { role: 'user', content: correction(fault) },
  ];
}

const NOT_OFFERED = {
  status: 503,
  error: { message: 'No model is connected for this.', code: 'AI_SERVICE_UNAVAILABLE', retryable: false },
};

const UNUSABLE = {
  status: 502,
  error: {
    message: 'The language model gave no usable answer. Try again, or connect another one.',
    code: 'AI_RESPONSE_INVALID',
    retryable: true,
  },
};
