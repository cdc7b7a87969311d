import { listOf, membersOf, textOf } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import type { OperationResult } from '../operation.ts';

export interface ModelSettings {
  /** The address under which a server offers `/chat/completions`. */
  readonly url: string;
  readonly name: string;
  readonly key?: string;
}

export type MessagePart =
  | { readonly type: 'text'; readonly text: string }
  | { readonly type: 'image_url'; readonly image_url: { readonly url: string } };

export interface ChatMessage {
  readonly role: 'system' | 'user' | 'assistant';
  readonly content: string | readonly MessagePart[];
}

export interface ChatReply {
  readonly text: string;
  readonly usage?: OperationResult['usage'];
}

export type ChatModel = (messages: readonly ChatMessage[], signal: AbortSignal) => Promise<ChatReply>;

/** Asks any server that speaks the common chat-completions form. */
export function createChatModel({ url, name, key }: ModelSettings): ChatModel {
  const endpoint = `${url.replace(/\/+$/, '').replace(/\/chat\/completions$/, '')}/chat/completions`;
  return async (messages, signal) => {
    const response = await fetch(endpoint, {
      method: 'POST',
      headers: { 'content-type': 'application/json', ...(key && { authorization: `Bearer ${key}` }) },
      body: JSON.stringify({ model: name, messages }),
      signal,
    }).catch((cause) => {
      const advice = 'Check that its address is right, that it runs, and your network.';
      throw new Error(`The language model at ${endpoint} cannot be reached. ${advice}`, { cause });
    });
    const text = await response.text().catch((cause) => {
      throw new Error('The language model broke off in the middle of its answer. Try again.', { cause });
    });
    const body = parseJson(text);
    if (!response.ok) throw new Error(refusal(response.status, body));
    if (body) return readReply(body);
    throw new Error(`What answers at ${endpoint} is no language model. Check its address, ORVAN_MODEL_URL.`);
  };
}

function refusal(status: number, body: unknown): string {
  const { message } = membersOf(membersOf(body).error);
  // The server knows best, as of an unknown name or a used-up quota. But one that refuses a key may repeat it.
  const reason = typeof message === 'string' && ADVICE[status] !== CHECK_KEY && message.slice(0, 300);
  return `The language model refused with status ${status}. ${reason || ADVICE[status] || 'Try again in a moment.'}`;
}

const CHECK_KEY = 'Check its key, ORVAN_MODEL_KEY.';
const ADVICE: Readonly<Record<number, string>> = {
  401: CHECK_KEY,
  403: CHECK_KEY,
  404: 'Check its address, ORVAN_MODEL_URL, and its name, ORVAN_MODEL_NAME.',
};

function readReply(body: unknown): ChatReply {
  const { choices, usage } = membersOf(body);
  const { content } = membersOf(membersOf(listOf(choices)[0]).message);
  const { prompt_tokens: input, completion_tokens: output } = membersOf(usage);
  return {
    text: textOf(content),
    ...(typeof input === 'number' &&
      typeof output === 'number' && { usage: { input_tokens: input, output_tokens: output } }),
  };
}
