import { listOf, membersOf, textOf } from '#shared/checks.ts';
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
      signal.throwIfAborted();
      const message = `The language model at ${endpoint} cannot be reached. Check that it runs, then try again.`;
      throw new Error(message, { cause });
    });
    if (!response.ok) {
      const advice = ADVICE[response.status] ?? 'Try again in a moment.';
      throw new Error(`The language model refused with status ${response.status}. ${advice}`);
    }
    const body: unknown = await response.json().catch((cause) => {
      signal.throwIfAborted();
      const message = `What answers at ${endpoint} is no language model. Check its address, ORVAN_MODEL_URL.`;
      throw new Error(message, { cause });
    });
    return readReply(body);
  };
}

const ADVICE: Readonly<Record<number, string>> = {
  401: 'Check its key, ORVAN_MODEL_KEY.',
  403: 'Check its key, ORVAN_MODEL_KEY.',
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
