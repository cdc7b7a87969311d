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
      throw new Error(`The model at ${endpoint} cannot be reached.`, { cause });
    });
    if (!response.ok) throw new Error(`The model at ${endpoint} answered with status ${response.status}.`);
    return readReply(await response.json());
  };
}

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
