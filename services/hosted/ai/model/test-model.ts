import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { onTestFinished } from 'vitest';

import type { ChatMessage, ModelSettings } from './chat-model.ts';

/** A request as the model's server got it. */
export interface ModelRequest {
  readonly path: string | undefined;
  readonly authorization: string | undefined;
  readonly model: string;
  readonly messages: readonly ChatMessage[];
  readonly response_format?: { readonly json_schema: { readonly schema: object } };
  readonly stream_options?: object;
  readonly temperature?: number;
}

/** A text to stream, a record to stream as JSON, or whatever else a server may do. */
export type ModelReply = string | Readonly<Record<string, unknown>> | Behaviour;
export type Behaviour = (response: ServerResponse, request: ModelRequest) => unknown;

/** A chat-completions server that gives these replies in their order, the last one for good. It ends with the test. */
export async function startTestModel(...replies: readonly ModelReply[]) {
  const asked: ModelRequest[] = [];
  const server = createServer(async (incoming, response) => {
    const body = (await json(incoming)) as ModelRequest;
    const request = { ...body, path: incoming.url, authorization: incoming.headers.authorization };
    const reply = replies[asked.push(request) - 1] ?? replies.at(-1) ?? '';
    await (typeof reply === 'function' ? reply : says(reply))(response, request);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => {
    server.close();
    server.closeAllConnections();
  });
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1/`;
  return { asked, settings: { url, name: 'small', key: 'secret' } satisfies ModelSettings };
}

/** Streams a reply in small pieces, as models do. */
export function says(reply: string | object, finishReason = 'stop', read = 7): Behaviour {
  const text = typeof reply === 'string' ? reply : JSON.stringify(reply);
  return (response) => {
    for (const content of text.match(/.{1,7}/gsu) ?? []) sendPiece(response, { delta: { content } });
    sendPiece(response, { delta: {}, finish_reason: finishReason });
    const usage = { prompt_tokens: read, completion_tokens: 3 };
    response.end(`data: ${JSON.stringify({ choices: [], usage })}\n\ndata: [DONE]\n\n`);
  };
}

export function sendPiece(response: ServerResponse, choice: object, sent?: () => void): void {
  if (!response.headersSent) response.writeHead(200, { 'content-type': 'text/event-stream' });
  response.write(`data: ${JSON.stringify({ choices: [choice] })}\r\n\r\n`, sent);
}

export function refuses(status: number, body: object = {}, headers: Record<string, string> = {}): Behaviour {
  return (response) => response.writeHead(status, headers).end(JSON.stringify(body));
}
