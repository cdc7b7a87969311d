import { MODEL_FAILED } from '#shared/ai/operations.ts';
import { beginningOf, isSameMessage } from '#shared/ai/told-words.ts';
import {
  isRecord,
  type JsonRecord,
  listOf,
  membersOf,
  textOf,
  type Unread,
  withoutAbsent,
} from '#shared/checks.ts';
import { brokenOff } from '#shared/text/growing-markdown.ts';
import type { SaidMessage } from '#shared/turns/history.ts';
import { LONG_TEXT, unfinishedAnswer } from '#shared/turns/unfinished-answer.ts';
import { answerFromPlan } from '../guides/answers.ts';
import type { Form } from '../guides/form.ts';
import { hasDependentSteps, type OperationGuide, type PartRead, UnfitReply } from '../guides/guide.ts';
import { guideFor } from '../guides/guides.ts';
import { withQuotedTexts } from '../guides/quoted-texts.ts';
import { BROKE_OFF, STOPPED, withoutRemarks } from '../guides/remarks.ts';
import type { AnswerOperation, OperationReply, OperationResult } from '../operation.ts';
import {
  BrokenReply,
  type ChatMessage,
  type ChatModel,
  type ChatReply,
  createChatModel,
  ModelFailure,
  ModelRefusal,
  type ModelSettings,
  tokensIn,
  withoutRepeats,
} from './chat-model.ts';
import { type ContextSize, createContextSize } from './context-size.ts';
import { recordsIn } from './find-json.ts';
import { nameIn, restOf } from './fit-form.ts';
import { mapMembers } from './map-members.ts';
import { gatherMaterial, type Material, promptMessages } from './prompt.ts';
import { readReply, textToShow, withoutThoughts } from './read-reply.ts';
import { hasLostEnd, shorten } from './shorten.ts';
import { checkScript } from './strange-script.ts';
import { withTables } from './tables.ts';

/** Lets a language model answer the operations, each by its guide. */
export function answerWithModel(settings: ModelSettings): AnswerOperation {
  const model = createChatModel(settings);
  const contextSize = createContextSize(settings.contextTokens);

  return async (question): Promise<OperationReply> => {
    const { operation, personalAgentProfile, signal } = question;
    const facts = isRecord(question.facts) ? question.facts : { text: question.facts };
    const known = operation === 'answerWithOpenAI' && answerFromPlan(facts);
    if (known) return known;
    const guide = guideFor(question);
    if (!guide) return NOT_OFFERED;
    try {
      const material = gatherMaterial(guide, facts, personalAgentProfile);
      const { tell } = question;
      const onText = guide.showsText && tell ? (text: string) => tell(textToShow(text, facts)) : undefined;
      const enough = AbortSignal.timeout(LONGEST_ANSWER_MS);
      const asked = { model, contextSize, signal, enough, onText };
      return await answer(createAsker(asked, material), guide, facts, [facts, personalAgentProfile]);
    } catch (error) {
      if (!(error instanceof ModelFailure)) throw error;
      const retryAfterSeconds = error instanceof ModelRefusal ? error.retryAfterSeconds : undefined;
      const failure = { message: error.message, code: MODEL_FAILED, retryable: true, retryAfterSeconds };
      return { status: 502, error: withoutAbsent(failure) };
    }
  };
}

/**
 * How long an answer may take. The application gives up an operation after 300 seconds, with all that was
 * written.
 */
const LONGEST_ANSWER_MS = 280_000;

const NOT_OFFERED = {
  status: 503,
  error: { message: 'No model is connected for this.', code: 'AI_SERVICE_UNAVAILABLE', retryable: false },
};

/**
 * Asks the model. A reply that cannot be used gets one chance to be mended. `known` is all that the model was
 * told.
 */
async function answer(
  ask: Ask,
  guide: OperationGuide,
  facts: JsonRecord,
  known: unknown,
): Promise<OperationResult> {
  const first = await ask([]).catch(keepBroken);
  const result = resultOf(first);
  if (!(result instanceof UnfitReply)) return { ...result, usage: first.usage };

  const second = await ask(correction(first, result)).catch(keepBroken);
  const words = withoutThoughts(second.text);
  const isOnlyWords = recordsIn(words).length === 0;
  // "Both are wanted." is no answer in place of the steps that it is about.
  const told = result.unanswered?.(isOnlyWords ? words : '');
  const unanswered = told && new UnfitReply(result.message, told);
  const alone = unanswered && isOnlyWords ? unanswered : resultOf(second);
  const [mended, both] = withEarlier(second, alone, first, [result]);
  const usage = addUsage(first.usage, second.usage);
  if (!(mended instanceof UnfitReply)) return { ...mended, usage };
  // "{"changes": true}" alone says nothing, and yet stands by the rest of the first reply.
  const stoodBy = both instanceof UnfitReply ? both : mended;
  const insisted =
    result.insisted &&
    (resultOfInsisted(mended) ?? resultOfInsisted(stoodBy) ?? (unanswered && resultOfInsisted(unanswered)));
  const isSame = ({ message }: UnfitReply) => message === result.message;
  if (insisted && (isSame(mended) || isSame(stoodBy))) return { ...insisted, usage };
  // Only now does the model hear of this, because the first could not even be read or had another fault before it.
  const isNews = !isSame(mended);
  if (isNews && (result.insisted || mended.insisted)) {
    const third = await ask(correction(second, mended)).catch(keepBroken);
    const [last] = withEarlier(third, resultOf(third), second, [mended, result]);
    const end =
      last instanceof UnfitReply ? (resultOfInsisted(last) ?? resultOfInsisted(mended) ?? insisted) : last;
    if (end) return { ...end, usage: addUsage(usage, third.usage) };
  }
  if (guide.unusable) return { ...guide.unusable, usage };
  throw new ModelFailure(second.isCutOff ? NO_ROOM : UNUSABLE);

  /**
   * The result of what the model stands by. That may be of no use for another reason, which has an outcome of
   * its own.
   */
  function resultOfInsisted({ insisted }: UnfitReply, tries = 5): OperationResult | undefined {
    if (!insisted || tries === 0) return undefined;
    const end = attempt(() => guide.finish(insisted, facts));
    return end instanceof UnfitReply ? resultOfInsisted(end, tries - 1) : end;
  }

  /**
   * What a later reply comes to, of which many models give only a part: with all that was right before, and else as the
   * new members of the reply that it mends. The second result is that of the latter.
   */
  function withEarlier(
    reply: Written,
    alone: OperationResult | UnfitReply,
    before: Written,
    earlier: readonly UnfitReply[],
  ) {
    const whole = withRest(reply, alone, earlier);
    if (!(whole instanceof UnfitReply)) return [whole, whole] as const;
    const joined = { ...reply, text: together(guide.form, before, reply) };
    const both = withRest(joined, resultOf(joined), earlier);
    return [both instanceof UnfitReply ? whole : both, both] as const;
  }

  /** What replies that have left something out come to with this one, unless that is wrong in another way. */
  function withRest(
    reply: Written,
    alone: OperationResult | UnfitReply,
    earlier: readonly UnfitReply[],
  ): OperationResult | UnfitReply {
    if (!(alone instanceof UnfitReply)) return alone;
    const joined = earlier.flatMap(({ completedBy }) => (completedBy ? resultOf(reply, completedBy) : []));
    return (
      joined.find((one) => !(one instanceof UnfitReply)) ??
      joined.find((one) => one instanceof UnfitReply && one.completedBy) ??
      alone
    );
  }

  function attempt(finish: () => OperationResult): OperationResult | UnfitReply {
    try {
      return finish();
    } catch (error) {
      if (error instanceof UnfitReply) return error;
      throw error;
    }
  }

  /** Keeps an answer that broke off. A long text stays as far as the person has seen it. */
  function keepBroken(error: unknown): Written {
    if (!(error instanceof BrokenReply && mayEndEarly(error.reply))) throw error;
    return { ...error.reply, isCutOff: true, note: STOPPED };
  }

  function mayEndEarly({ text }: ChatReply): boolean {
    return guide.mayBreakOff === true && withoutThoughts(text).length > LONG_TEXT;
  }

  function resultOf(
    reply: Written,
    complete = (written: JsonRecord) => written,
  ): OperationResult | UnfitReply {
    const { text, isCutOff, partsRead, note = BROKE_OFF } = reply;
    if (isCutOff && !mayEndEarly(reply)) {
      return new UnfitReply('It was cut off, because it is too long. Use fewer words.');
    }
    return attempt(() => {
      // A text for a file or a mail goes there without a word of ours.
      const below = isCutOff && !hasDependentSteps(facts) ? note : '';
      const said = readReply(guide, isCutOff ? endedEarly(text, below) : text, facts);
      const written = mapMembers(complete(said), (value) => withoutCopiedRemarks(value, below));
      checkScript(written, known);
      const told = { ...facts, partsRead, ...(isCutOff && { breakingOff: note }) };
      return guide.finish(guide.mayQuote ? withQuotedTexts(written, facts) : written, told);
    });
  }
}

/** The first reply with the members of the second one: many models give only what they were asked to mend. */
function together(form: Form, first: ChatReply, second: ChatReply): string {
  const records = [first, second].map(({ text }) => recordsIn(withoutThoughts(text)));
  // Which of several is the reply, nobody can tell.
  const isClear = records.every(({ length }) => length === 1);
  const [whole = {}, part = {}] = records.flat();
  return isClear ? JSON.stringify(withPart(whole, part) ?? withDetails(form, whole, part)) : second.text;
}

/** The record with a part of it anew, which may be one of a step's input. */
function withPart(whole: JsonRecord, part: JsonRecord): JsonRecord | undefined {
  if (Object.keys(part).some((name) => Object.hasOwn(whole, name))) return { ...whole, ...part };
  const places = Object.entries(whole).flatMap(([name, value]) => {
    const inner = Array.isArray(value) && value.length === 1 ? value[0] : value;
    const changed = isRecord(inner) && withPart(inner, part);
    return changed ? [{ ...whole, [name]: Array.isArray(value) ? [changed] : changed }] : [];
  });
  return places.length === 1 ? places[0] : undefined;
}

/**
 * A record with a later part of it. What the form doesn't know is what the action works with. Beside that, a
 * title would be taken for a remark.
 */
function withDetails(form: Form, whole: JsonRecord, part: JsonRecord): JsonRecord {
  const open = restOf(form);
  const isKnown = Object.keys(part).some((name) => nameIn(form, name) !== undefined);
  if (!open || isKnown || !isRecord(whole[open])) return { ...whole, ...part };
  return { ...whole, [open]: { ...whole[open], ...part } };
}

/** A text that broke off, with a note on that. Whoever had got as far as the notes has said all. */
function endedEarly(text: string, note: string): string {
  const said = withoutRepeats(text);
  return text.includes('<notes>') ? text : `${brokenOff(textToShow(said) || said)}\n\n${note}`.trimEnd();
}

/** What the model wrote itself. The note that was put below it for a reason stays. */
function withoutCopiedRemarks(value: unknown, note: string): unknown {
  if (Array.isArray(value)) return value.map((item) => withoutCopiedRemarks(item, note));
  if (isRecord(value)) return mapMembers(value, (member) => withoutCopiedRemarks(member, note));
  if (typeof value !== 'string') return value;
  if (!note || !value.endsWith(note)) return withoutRemarks(value);
  return `${withoutRemarks(value.slice(0, -note.length)).trimEnd()}\n\n${note}`;
}

interface Written extends ModelReply {
  /** Tells the person why the text ends where it does. */
  readonly note?: string;
}

const UNUSABLE = 'The language model gave no usable answer. Try again, or connect another one.';
const ENOUGH_TOKENS = 8192;
const noContext = ({ contextTokens = 0 }: ModelRefusal) =>
  `This is more than the language model can read at once. ${
    contextTokens < ENOUGH_TOKENS
      ? `Start its server with a larger context: ${ENOUGH_TOKENS} tokens do for most things.`
      : 'Ask for less at once, or start its server with a larger context.'
  }`;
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

interface ModelReply extends ChatReply {
  /** What was too long for the model, which has seen only a part of it. */
  readonly partsRead?: readonly PartRead[];
}

/** Asks the model about one operation, with these turns after the prompt. */
type Ask = (later: readonly ChatMessage[]) => Promise<ModelReply>;

/** Which parts of what the person asks about the model sees only in part. A page or message may have come so. */
function partsRead(shown: Material, whole: Material): readonly PartRead[] {
  const textIn = ({ facts }: Material, name: PartRead) => {
    if (name === 'conversationMessages') return latestTexts(facts);
    const { visibleText, textPartial } = membersOf(facts[name]);
    return textPartial === true ? null : JSON.stringify(visibleText ?? withTables(facts[name]));
  };
  return ANSWERED_FROM.filter(
    (name) => textIn(whole, name) === null || textIn(shown, name) !== textIn(whole, name),
  );
}

const ANSWERED_FROM = [
  'pageEvidence',
  'attachments',
  'taskEvidence',
  'evidenceCache',
  'transcript',
  'conversationMessages',
  'message',
] as const;

/**
 * The texts that "Now in German" is about: a conversation's last long answer, and what the person has pasted. For the
 * rest of an answer only the end of its source counts. Null when only a part of one is there.
 */
function latestTexts({ conversationMessages, message }: JsonRecord): string | null {
  const said = listOf(conversationMessages).map((one) => membersOf(one as Unread<SaidMessage>));
  const unfinished = unfinishedAnswer(said);
  if (unfinished) {
    const source = textOf(message).length > LONG_TEXT ? '' : textOf(unfinished.source?.text);
    return beginningOf(source) !== undefined || hasLostEnd(source) ? null : '';
  }
  const textOfLast = (whose: string) =>
    textOf(said.findLast(({ role, text }) => role === whose && textOf(text).length > LONG_TEXT)?.text);
  const pasted = textOfLast('user');
  const texts = [textOfLast('assistant'), isSameMessage(pasted, textOf(message)) ? '' : pasted];
  return texts.some((text) => beginningOf(text) !== undefined) ? null : texts.join('\n');
}

interface AskedModel {
  readonly model: ChatModel;
  readonly contextSize: ContextSize;
  readonly signal: AbortSignal;
  readonly enough: AbortSignal;
  readonly onText: ((textSoFar: string) => void) | undefined;
}

/** Shows the model no more than it can read, and less and less until its server takes the request. */
function createAsker({ model, contextSize, ...listener }: AskedModel, whole: Material): Ask {
  const schema = whole.guide.prose ? undefined : whole.guide.form;
  let material = whole;
  let met: number | undefined;

  return async (later) => {
    for (;;) {
      material = fitting(material, later);
      const messages = [...promptMessages(material), ...later];
      try {
        const reply = {
          ...(await model({ messages, schema, ...listener })),
          partsRead: partsRead(material, whole),
        };
        // Once: the server may have another reason to end its answers early.
        if (met !== undefined || listener.enough.aborted) return reply;
        met = contextSize.sizeMetBy(messages, reply);
        if (met === undefined || fitting(material, later) === material) return reply;
      } catch (error) {
        if (error instanceof ModelRefusal && error.objection === 'length') {
          contextSize.learnFrom(error, messages);
        }
        const less = error instanceof ModelRefusal && lessOf(material, error);
        if (!less && error instanceof ModelRefusal && error.objection === 'length') {
          throw new ModelFailure(`${noContext(error)} (${error.message})`);
        }
        if (!less) throw error;
        material = less;
      }
    }
  };

  function fitting(given: Material, later: readonly ChatMessage[]): Material {
    const messages = [...promptMessages(given), ...later];
    const excess = contextSize.excessOf(messages, met);
    if (excess <= 0) return given;
    const share = 1 - excess / tokensIn(messages);
    const less = shorten(given, Math.min(Math.max(share, 0.3), 0.9));
    return less ? fitting(less, later) : given;
  }
}

function lessOf(material: Material, { objection, message }: ModelRefusal): Material | null {
  const shorter = objection === 'length' && shorten(material);
  if (shorter) return shorter;
  if (!objection || !material.pictures?.length) return null;
  if (!material.guide.needsPictures) return { ...material, pictures: null };
  if (objection !== 'pictures') return null;
  throw new ModelFailure(`This needs a language model that can see pictures. ${message}`);
}
