import { setTimeout as sleep } from 'node:timers/promises';

import { isFilledText, type JsonRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import type { OperationResult } from '../operation.ts';
import { recordsIn } from './find-json.ts';

/** A server that the person connected, for language, pictures or speech. */
export interface ModelServer {
  /** The address under which it offers `/chat/completions`, `/images/generations` or `/audio/transcriptions`. */
  readonly url: string;
  /** Empty for a server that has only one model. */
  readonly name: string;
  readonly key?: string | undefined;
}

export interface ModelSettings extends ModelServer {
  /** How many tokens its context has, where the person says so. */
  readonly contextTokens?: number | undefined;
  /** How long the server may send nothing at all, beside the time that it needs to read. */
  readonly silenceMs?: number;
  /** How many tokens of a prompt even a slow machine reads in a second. */
  readonly readingRate?: number;
  /** After how long a server that is still loading its model is asked again. */
  readonly loadingSeconds?: number;
}

export type MessagePart =
  | { readonly type: 'text'; readonly text: string }
  | { readonly type: 'image_url'; readonly image_url: { readonly url: string } };

export interface ChatMessage {
  readonly role: 'system' | 'user' | 'assistant';
  readonly content: string | readonly MessagePart[];
}

export interface ChatRequest {
  readonly messages: readonly ChatMessage[];
  /** The JSON schema that the reply is to fit. */
  readonly schema?: object;
  readonly signal: AbortSignal;
  /** Aborts when nobody could wait for more. What was written until then is the reply, and cut off. */
  readonly enough?: AbortSignal | undefined;
  /** Hears what was written so far, from servers that stream. */
  readonly onText?: ((textSoFar: string) => void) | undefined;
}

export interface ChatReply {
  readonly text: string;
  /** What it thought aloud, or the tool that it called, when its server keeps that apart. */
  readonly thoughts: string;
  /** The model ran out of room before it was done. */
  readonly isCutOff: boolean;
  readonly usage?: OperationResult['usage'];
}

export type ChatModel = (request: ChatRequest) => Promise<ChatReply>;

/** Why the model gave no answer, in words for the person who connected it. */
export class ModelFailure extends Error {}

/** The model stopped in the middle. What it had written until then may be worth keeping. */
export class BrokenReply extends ModelFailure {
  readonly reply: ChatReply;

  constructor(message: string, reply: ChatReply) {
    super(message);
    this.reply = reply;
  }
}

/** The model's server said no. */
export class ModelRefusal extends ModelFailure {
  readonly retryAfterSeconds: number | undefined;
  /** What it minds about the request. `request` when it doesn't say; none when the request is not to blame. */
  readonly objection: Objection | undefined;
  /** The size of its context, when the request was too long and it says how long one may be. */
  readonly contextTokens: number | undefined;

  constructor(status: number, reason: string, retryAfterSeconds?: number, told?: unknown) {
    super(refusalText(status, reason, retryAfterSeconds));
    this.retryAfterSeconds = retryAfterSeconds;
    this.objection = objectionOf(status, reason);
    const size = /context[a-z ]{0,24}(?:\D{0,4})(\d{3,})/i.exec(reason)?.[1] ?? told;
    this.contextTokens = this.objection === 'length' ? Number(size) || undefined : undefined;
  }
}

/** What helps where it is understood, and what not every server accepts. `system` is the role of the instructions. */
const EXTRAS = ['response_format', 'stream_options', 'temperature', 'system'] as const;
type Extra = (typeof EXTRAS)[number];
type Objection = Extra | 'length' | 'pictures' | 'request';

/** How long the model may be silent. One on the person's own machine may have to be loaded first. */
const SILENCE_MS = 90_000;
/** How many tokens a server reads in a second at least. Many are silent while they do. */
const READING_RATE = 30;
/** The temperature for filling in a form, which is not made up. */
const FORM_TEMPERATURE = 0.2;
const LONGEST_WAIT_SECONDS = 30;
const MOST_WAITS = 2;
/** What a model on the person's own machine takes until it answers the first question of the day. */
const LOADING_SECONDS = 20;

/** Asks any server that speaks the common chat-completions form. */
export function createChatModel(settings: ModelSettings): ChatModel {
  const refusedExtras = new Set<Extra>();

  return async ({ messages, schema, ...listener }) => {
    const extras = {
      response_format: schema && { type: 'json_schema', json_schema: { name: 'reply', schema } },
      stream_options: { include_usage: true },
      temperature: schema && FORM_TEMPERATURE,
      system: true,
    };
    const wanted = EXTRAS.filter((name) => extras[name] && !refusedExtras.has(name));
    let sent = wanted;
    for (;;) {
      try {
        const members = sent.flatMap((name) => (name === 'system' ? [] : [[name, extras[name]]]));
        const turns = sent.includes('system') ? messages : withoutSystem(messages);
        const body = { messages: turns, ...Object.fromEntries(members) };
        const reply = await askPatiently(settings, body, listener);
        // Only an answer shows that it was the extra which the server minded.
        for (const name of wanted) if (!sent.includes(name)) refusedExtras.add(name);
        const thought = schema && !reply.text.trim() && concludedIn(reply.thoughts);
        return thought ? { ...reply, text: JSON.stringify(thought) } : reply;
      } catch (error) {
        const objection = error instanceof ModelRefusal && error.objection;
        const isUnsaid = objection === 'request' && sent.length > 1;
        const fewer = sent.filter((name) =>
          isUnsaid ? name === 'system' : name !== objection && objection !== 'request',
        );
        if (fewer.length === sent.length) throw error;
        sent = fewer;
      }
    }
  };
}

/** The record with which a model ends its thoughts, when it has said nothing. Others are drafts, or quoted. */
const concludedIn = (thoughts: string) => /\}\W*$/.test(thoughts) && recordsIn(thoughts).at(-1);

/** The instructions at the head of the first turn, for models that know no others. */
function withoutSystem([system, first, ...later]: readonly ChatMessage[]): readonly ChatMessage[] {
  if (!system || !first) return [];
  const content =
    typeof first.content === 'string'
      ? `${system.content}\n\n${first.content}`
      : [{ type: 'text', text: textIn(system.content) } as const, ...first.content];
  return [{ ...first, content }, ...later];
}

type Listener = Pick<ChatRequest, 'signal' | 'enough' | 'onText'>;

/** Waits when a busy server says how long, unless that is longer than anybody would. */
async function askPatiently(settings: ModelSettings, body: object, listener: Listener): Promise<ChatReply> {
  for (let waits = 0; ; waits++) {
    try {
      return await askOnce(settings, body, listener);
    } catch (error) {
      const seconds = error instanceof ModelRefusal ? error.retryAfterSeconds : undefined;
      if (seconds === undefined || seconds > LONGEST_WAIT_SECONDS || waits === MOST_WAITS) throw error;
      await sleep(seconds * 1000, undefined, { signal: listener.signal });
    }
  }
}

async function askOnce(settings: ModelSettings, body: object, listener: Listener): Promise<ChatReply> {
  const { response, text, isEnough, failure: broken } = await exchange(settings, body, listener);
  const whole = parseJson(text);
  const pieces = whole === undefined || whole === null ? streamedPieces(text) : [whole].flat().map(membersOf);
  // A server that has begun its stream can only tell a failure in it.
  const failure = pieces.find((piece) => piece.error || piece.object === 'error');
  if (!response.ok || failure) {
    const reason = reasonIn(failure ?? pieces[0]) || (/^\s*[<{[]/.test(text) ? '' : text.trim());
    const told = settings.key ? reason.replaceAll(settings.key, '…') : reason;
    const size = membersOf((failure ?? pieces[0])?.error).n_ctx;
    const isLoading = response.status === 503 && /\bloading\b/i.test(told);
    const wait = isLoading ? (settings.loadingSeconds ?? LOADING_SECONDS) : undefined;
    throw new ModelRefusal(response.status, told, retryAfter(response) ?? wait, size);
  }
  if (!pieces.some(({ choices }) => Array.isArray(choices))) {
    if (broken) throw broken;
    if (response.headers.get('content-type')?.includes('event-stream')) throw new ModelFailure(BROKE_OFF);
    const advice = 'Check its address, ORVAN_MODEL_URL.';
    throw new ModelFailure(`What answers at ${endpointOf(settings)} is no language model. ${advice}`);
  }
  const { hasEnded, ...reply } = joinPieces(pieces);
  if (isEnough) return { ...reply, isCutOff: true };
  if (hasEnded || whole || END_OF_STREAM.test(text)) return reply;
  throw new BrokenReply(broken?.message ?? BROKE_OFF, reply);
}

const END_OF_STREAM = /\ndata: ?\[DONE\]\s*$/;
const TOO_SLOW = 'The language model needs too long for this. Ask for less at once, or connect a faster one.';
const BROKE_OFF = 'The language model broke off in the middle of its answer. Try again.';

/** Sends a request and reads all that comes back, for as long as something new keeps coming. */
async function exchange(settings: ModelSettings, body: object, { signal, enough, onText }: Listener) {
  const { name, key } = settings;
  const silenceMs = patienceFor(settings, body);
  const silence = new AbortController();
  const timer = setTimeout(() => silence.abort(), silenceMs);
  const ends = [signal, silence.signal, ...(enough ? [enough] : [])];
  const chunks: string[] = [];
  let response: Response | undefined;
  try {
    response = await fetch(endpointOf(settings), {
      method: 'POST',
      headers: { 'content-type': 'application/json', ...(key && { authorization: `Bearer ${key}` }) },
      body: JSON.stringify({ model: name, stream: true, ...body }),
      signal: AbortSignal.any(ends),
    });
    const hear = hearPieces(response.ok ? onText : undefined);
    for await (const chunk of response.body?.pipeThrough(new TextDecoderStream()) ?? []) {
      timer.refresh();
      chunks.push(chunk);
      if (hear(chunk).isRepeating) return { response, text: chunks.join(''), isEnough: true };
      if (END_OF_STREAM.test(chunks.slice(-2).join(''))) break;
    }
    return { response, text: chunks.join(''), isEnough: false };
  } catch (cause) {
    signal.throwIfAborted();
    const isEnough = enough?.aborted === true;
    const failure = new ModelFailure(reasonOf(), { cause });
    if (response?.ok && chunks.length > 0) return { response, text: chunks.join(''), isEnough, failure };
    throw failure;
  } finally {
    clearTimeout(timer);
  }

  function reasonOf(): string {
    if (enough?.aborted) return TOO_SLOW;
    if (silence.signal.aborted)
      return `The language model has said nothing for ${Math.ceil(silenceMs / 1000)} seconds. Try again.`;
    if (response) return BROKE_OFF;
    const advice = 'Check that its address is right, that it runs, and your network.';
    return `The language model at ${endpointOf(settings)} cannot be reached. ${advice}`;
  }
}

/** Takes a stream as it comes, tells what its whole lines have said so far, and notices when they go in circles. */
function hearPieces(onText?: (textSoFar: string) => void): (chunk: string) => { isRepeating: boolean } {
  let unread = '';
  let text = '';
  let latest = '';
  return (chunk) => {
    unread += chunk;
    const end = unread.lastIndexOf('\n') + 1;
    const deltas = streamedPieces(unread.slice(0, end)).map(({ choices }) =>
      membersOf(membersOf(listOf(choices)[0]).delta),
    );
    unread = unread.slice(end);
    const more = deltas.map(({ content }) => textIn(content)).join('');
    text += more;
    if (more) onText?.(text);
    latest = (latest + (more || deltas.map(thoughtIn).join(''))).slice(-REPEATED - LONGEST_REPEAT);
    return { isRepeating: isRepeating(latest) };
  };
}

/** How many characters that only repeat what stood before them are no answer any more. */
const REPEATED = 3000;
const LONGEST_REPEAT = 600;
const REPEAT_END = 40;

function isRepeating(latest: string): boolean {
  if (latest.length < REPEATED + LONGEST_REPEAT) return false;
  const period = periodOf(latest);
  return period <= LONGEST_REPEAT && latest.slice(-REPEATED) === latest.slice(-REPEATED - period, -period);
}

/** How far before its end a text has said the same. */
function periodOf(text: string): number {
  const end = Math.max(0, text.length - REPEAT_END);
  return end - text.lastIndexOf(text.slice(end), end - 1);
}

/** A text that ends by repeating itself, with that only once. */
export function withoutRepeats(text: string): string {
  const period = periodOf(text);
  let start = text.length;
  while (start > period && text[start - 1] === text[start - 1 - period]) start--;
  return period <= LONGEST_REPEAT && text.length - start > 2 * period ? text.slice(0, start) : text;
}

function patienceFor(settings: ModelSettings, body: object): number {
  const { silenceMs = SILENCE_MS, readingRate = READING_RATE } = settings;
  const { messages = [] } = body as { messages?: readonly ChatMessage[] };
  return silenceMs + (tokensIn(messages) / readingRate) * 1000;
}

/** About how many tokens a model makes of the text in some messages. It rather guesses too many. */
export function tokensIn(messages: readonly ChatMessage[]): number {
  const text = messages.map(({ content }) => textIn(content)).join('');
  const others = text.replace(/[\0-\x7F]+/g, '').length;
  return Math.ceil((text.length - others) / 3.6 + others / 1.5);
}

function endpointOf({ url }: ModelSettings): string {
  return `${url.replace(/\/+$/, '').replace(/\/chat\/completions$/, '')}/chat/completions`;
}

/**
 * The pieces of a streamed reply. A soft line break (U+2028) within one ends no line, though it does for `^`,
 * `$` and the dot.
 */
function streamedPieces(text: string): JsonRecord[] {
  return [...text.matchAll(/(?<![^\r\n])data:([^\r\n]*)/g)].map(([, data = '']) =>
    membersOf(parseJson(data)),
  );
}

/** A server that doesn't stream sends one piece, with the whole message. */
function joinPieces(pieces: readonly JsonRecord[]): ChatReply & { readonly hasEnded: boolean } {
  const choices = pieces.map((piece) => membersOf(listOf(piece.choices)[0]));
  const ending = choices.findLast((choice) => choice.finish_reason)?.finish_reason;
  if (ending === 'error') throw new ModelFailure(BROKE_OFF);
  if (ending === 'content_filter') throw new ModelFailure('The language model’s filter stopped its answer.');
  const usage = membersOf(pieces.findLast((piece) => piece.usage)?.usage);
  const { prompt_tokens: input, completion_tokens: output } = usage;
  const said = choices.map(({ delta, message }) => membersOf(delta ?? message));
  return {
    hasEnded: Boolean(ending),
    text: said.map(({ content }) => textIn(content)).join(''),
    thoughts: callIn(said) || said.map(thoughtIn).join(''),
    isCutOff: /length|max_tokens/i.test(textOf(ending)),
    ...(typeof input === 'number' &&
      typeof output === 'number' && { usage: { input_tokens: input, output_tokens: output } }),
  };
}

const thoughtIn = ({ reasoning_content, reasoning }: JsonRecord) => textOf(reasoning_content ?? reasoning);

/**
 * The reply in a call of a tool. Some models call one that nobody offered them, with their reply as its
 * arguments.
 */
function callIn(said: readonly JsonRecord[]): string {
  const calls = said.flatMap(({ tool_calls }) => listOf(tool_calls).map(membersOf));
  const first = calls
    .filter(({ index }, place) => (index ?? place) === 0)
    .map((call) => membersOf(call.function));
  const name = first.map((call) => textOf(call.name)).join('');
  return name && JSON.stringify({ name, arguments: first.map((call) => textOf(call.arguments)).join('') });
}

function textIn(content: unknown): string {
  return Array.isArray(content)
    ? content.map((part) => textOf(membersOf(part).text)).join('')
    : textOf(content);
}

function reasonIn({ error, message, detail }: JsonRecord = {}): string {
  return [membersOf(error).message, error, message, detail].find((reason) => isFilledText(reason)) ?? '';
}

function retryAfter({ status, headers }: Response): number | undefined {
  const told = headers.get('retry-after');
  if (!told || (status !== 429 && status !== 503)) return undefined;
  const seconds = Number.isNaN(Number(told)) ? (Date.parse(told) - Date.now()) / 1000 : Number(told);
  return Number.isNaN(seconds) ? undefined : Math.max(seconds, 0);
}

/** The words by which servers object to a request. They agree on no code for these. */
const OBJECTIONS: readonly (readonly [Objection, RegExp])[] = [
  [
    'length',
    /context.{0,20}(?:length|size|window|limit)|n_ctx|too long|prompt.{0,12}too large|too many tokens|(?:maximum|exceed).{0,60}tokens/i,
  ],
  ['temperature', /temperature/i],
  ['system', /system.{0,12}(?:role|message|prompt)|role.{0,12}system/i],
  ['stream_options', /stream_options|include_usage/i],
  ['response_format', /response.format|json.?schema|grammar|structured output/i],
  ['pictures', /image|\bvision|multi.?modal|content.{0,30}string/i],
];

function objectionOf(status: number, reason: string): Objection | undefined {
  if ([401, 402, 403, 429, 503].includes(status)) return undefined;
  const named = OBJECTIONS.find(([, words]) => words.test(reason))?.[0];
  if (named) return named;
  if (status === 413) return 'length';
  return status === 400 || status === 422 ? 'request' : undefined;
}

function refusalText(status: number, reason: string, retryAfterSeconds: number | undefined): string {
  const lead =
    status < 400 ? 'The language model failed.' : `The language model refused with status ${status}.`;
  // A server that refuses a key may repeat a part of it.
  const own = status === 401 ? '' : reason.slice(0, 300).replace(/[\p{L}\p{N}]$/u, '$&.');
  const wait = retryAfterSeconds && `Try again in ${Math.ceil(retryAfterSeconds)} seconds.`;
  const advice = wait || ADVICE[status] || (!own && 'Try again in a moment.');
  return [lead, own, advice].filter(Boolean).join(' ');
}

const ADVICE: Readonly<Record<number, string>> = {
  401: 'Check its key, ORVAN_MODEL_KEY.',
  403: 'Check its key, ORVAN_MODEL_KEY.',
  404: 'Check its address, ORVAN_MODEL_URL, and its name, ORVAN_MODEL_NAME.',
};
