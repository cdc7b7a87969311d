import { MODEL_FAILED } from '#shared/ai/operations.ts';
import { isRecord, type JsonRecord, withoutAbsent } from '#shared/checks.ts';
import { refusedPlan } from '../conversation-plan.ts';
import { answerFromPlan } from '../guides/answers.ts';
import { type OperationGuide, UnfitReply } from '../guides/guide.ts';
import { guideFor } from '../guides/guides.ts';
import type { AnswerOperation, OperationReply, OperationResult } from '../operation.ts';
import {
  type ChatMessage,
  type ChatModel,
  type ChatReply,
  createChatModel,
  ModelFailure,
  ModelRefusal,
  type ModelSettings,
} from './chat-model.ts';
import { gatherMaterial, type Material, promptMessages, shorten } from './prompt.ts';
import { NoJson, readReply, withoutThoughts } from './read-reply.ts';

/** Lets a language model answer the operations, each by its guide. */
export function answerWithModel(settings: ModelSettings): AnswerOperation {
  const model = createChatModel(settings);

  return async (question): Promise<OperationReply> => {
    const { operation, personalAgentProfile, signal } = question;
    const facts = isRecord(question.facts) ? question.facts : { text: question.facts };
    const known = operation === 'answerWithOpenAI' && answerFromPlan(facts);
    if (known) return known;
    const guide = guideFor(question);
    if (!guide) return NOT_OFFERED;
    try {
      return await answer(
        createAsker(model, gatherMaterial(guide, facts, personalAgentProfile), signal),
        guide,
        facts,
      );
    } catch (error) {
      if (!(error instanceof ModelFailure)) throw error;
      // The person runs the model too, and may have to look after it: a turn without a plan says what ails it.
      if (operation === 'planConversationTurn') return refusedPlan(error.message);
      const retryAfterSeconds = error instanceof ModelRefusal ? error.retryAfterSeconds : undefined;
      const failure = { message: error.message, code: MODEL_FAILED, retryable: true, retryAfterSeconds };
      return { status: 502, error: withoutAbsent(failure) };
    }
  };
}

const NOT_OFFERED = {
  status: 503,
  error: { message: 'No model is connected for this.', code: 'AI_SERVICE_UNAVAILABLE', retryable: false },
};

/** A reply that cannot be used gets one chance to be mended. */
async function answer(ask: Ask, guide: OperationGuide, facts: JsonRecord): Promise<OperationResult> {
  const first = await ask([]);
  const result = resultOf(first);
  if (!(result instanceof UnfitReply)) return { ...result, usage: first.usage };

  const second = await ask(correction(first, result));
  const mended = resultOf(second);
  const usage = addUsage(first.usage, second.usage);
  if (!(mended instanceof UnfitReply)) return { ...mended, usage };
  if (result instanceof NoJson && mended instanceof NoJson && guide.withoutJson) {
    return { ...guide.finish(guide.withoutJson, facts), usage };
  }
  throw new ModelFailure(second.isCutOff ? NO_ROOM : UNUSABLE);

  function resultOf({ text, isCutOff }: ChatReply): OperationResult | UnfitReply {
    if (isCutOff) return new UnfitReply('It was cut off, because it is too long. Use fewer words.');
    try {
      return guide.finish(readReply(guide, text, facts), facts);
    } catch (error) {
      if (error instanceof UnfitReply) return error;
      throw error;
    }
  }
}

const UNUSABLE = 'The language model gave no usable answer. Try again, or connect another one.';
const NO_ROOM =
  'The language model ran out of room before its answer was whole. Ask for less at once, or let its server write longer answers.';

function correction({ text, isCutOff }: ChatReply, { message }: UnfitReply): ChatMessage[] {
  const said = withoutThoughts(text);
  return [
    // What filled the context once would leave no room for the second try.
    { role: 'assistant', content: isCutOff || !said ? `${said.slice(0, 200)}…` : said },
    {
      role: 'user',
      content: `That reply cannot be used. ${message}\nGive the whole reply again, corrected, and nothing else.`,
    },
  ];
}

function addUsage(first: ChatReply['usage'], second: ChatReply['usage']): ChatReply['usage'] {
  if (!first || !second) return first ?? second;
  return {
    input_tokens: first.input_tokens + second.input_tokens,
    output_tokens: first.output_tokens + second.output_tokens,
  };
}

/** Asks the model about one operation, with these turns after the prompt. */
type Ask = (later: readonly ChatMessage[]) => Promise<ChatReply>;

/** Shows the model less and less, until its server takes the request. */
function createAsker(model: ChatModel, whole: Material, signal: AbortSignal): Ask {
  const schema = whole.guide.prose ? undefined : whole.guide.form;
  let material = whole;

  return async (later) => {
    for (;;) {
      try {
        return await model({ messages: [...promptMessages(material), ...later], schema, signal });
      } catch (error) {
        const less = error instanceof ModelRefusal && lessOf(material, error);
        if (!less) throw error;
        material = less;
      }
    }
  };
}

function lessOf(material: Material, { objection, message }: ModelRefusal): Material | null {
  const shorter = objection === 'length' && shorten(material);
  if (shorter) return shorter;
  if (!objection || !material.pictures?.length) return null;
  if (!material.guide.needsPictures) return { ...material, pictures: null };
  if (objection !== 'pictures') return null;
  throw new ModelFailure(`This needs a language model that can see pictures. ${message}`);
}
