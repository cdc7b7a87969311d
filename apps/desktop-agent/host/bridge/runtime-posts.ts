import { isPlainRecord } from '#shared/bridge/bounded-value.ts';
import type { KnownTarget, RouteAnswer, RouteAt, RouteBody, RouteResult } from '#shared/contracts/routes.ts';
import { parseJson } from '#shared/parse-json.ts';
import type { RuntimeAnswer, RuntimeCalls } from './runtime-calls.ts';

const DEFAULT_TIMEOUT_MS = 20_000;

/** Who posts; it only tells the requests apart in logs. */
export type PostPrefix = 'cookies' | 'writing' | 'meetings';

/** What the runtime answered. Without a status it went away before it could. */
export interface PostAnswer {
  readonly status?: number;
  readonly headers?: Readonly<Record<string, string>>;
  readonly body?: unknown;
}

type Target<Url> = KnownTarget<'POST', Url>;
type Body<Url extends string> = RouteBody<RouteAt<'POST', Url>>;
type Answer<Url extends string> = RouteAnswer<RouteAt<'POST', Url>>;
type Success<Url extends string> = RouteResult<RouteAt<'POST', Url>>;
type ResultField<Reply> = Reply extends { readonly result?: infer Result } ? Result : never;

/** The host's own questions to runtime routes. None of them ever fails: null stands for "no answer". */
export interface RuntimePosts {
  /** `project` makes the result out of the answer and its decoded body. */
  dispatchRuntimePost<Url extends string, Result>(
    prefix: PostPrefix,
    url: Target<Url>,
    body: Body<Url>,
    timeoutMs: number,
    project: (message: PostAnswer, reply: Answer<Url> | null | undefined) => Result,
  ): Promise<Result | null>;
  /** The `result` field of a 200 answer. */
  callRuntimeJson<Url extends string>(
    url: Target<Url>,
    body: Body<Url>,
    timeoutMs?: number,
  ): Promise<ResultField<Success<Url>> | null>;
  /** Status and body of any answer. */
  callRuntimeWithStatus<Url extends string>(
    url: Target<Url>,
    body: Body<Url>,
    timeoutMs?: number,
  ): Promise<{ readonly status?: number; readonly body?: Answer<Url> | null } | null>;
  /**
   * The whole body of a 200 answer that is a record. What can be stopped by a signal is waited for as long as the runtime
   * works on it.
   */
  callRuntimeResponse<Url extends string>(
    url: Target<Url>,
    body: Body<Url>,
    limit?: number | AbortSignal,
  ): Promise<Success<Url> | null>;
}

export function createRuntimePosts(runtime: RuntimeCalls): RuntimePosts {
  let posts = 0;

  function dispatchRuntimePost<Result>(
    prefix: PostPrefix,
    url: string,
    body: unknown,
    limit: number | AbortSignal,
    project: (message: PostAnswer, reply: unknown) => Result,
  ): Promise<Result | null> {
    const { promise, resolve } = Promise.withResolvers<Result | null>();
    const requestId = `${prefix}:${posts + 1}`;
    const giveUp = () => {
      runtime.forget(requestId);
      resolve(null);
    };
    const timer = typeof limit === 'number' ? setTimeout(giveUp, limit) : undefined;
    const started = runtime.start({
      requestId,
      method: 'POST',
      url,
      headers: {},
      body,
      settled: (answer) => {
        clearTimeout(timer);
        const message = messageOf(answer);
        resolve(project(message, decoded(message.body)));
      },
    });
    if (started) {
      posts += 1;
      if (typeof limit !== 'number') {
        limit.addEventListener('abort', () => runtime.cancel(requestId), { once: true });
      }
    } else {
      clearTimeout(timer);
      resolve(null);
    }
    return promise;
  }

  // The routes are held to their answers by the same contracts.
  return Object.freeze({
    dispatchRuntimePost,
    callRuntimeJson: (url: string, body: unknown, timeoutMs = DEFAULT_TIMEOUT_MS) =>
      dispatchRuntimePost('cookies', url, body, timeoutMs, ({ status }, reply) =>
        status === 200 && isPlainRecord(reply) ? (reply.result ?? null) : null,
      ),
    callRuntimeWithStatus: (url: string, body: unknown, timeoutMs = DEFAULT_TIMEOUT_MS) =>
      dispatchRuntimePost('cookies', url, body, timeoutMs, ({ status }, reply) => ({ status, body: reply })),
    callRuntimeResponse: (url: string, body: unknown, limit: number | AbortSignal = DEFAULT_TIMEOUT_MS) =>
      dispatchRuntimePost('writing', url, body, limit, ({ status }, reply) =>
        status === 200 && isPlainRecord(reply) ? reply : null,
      ),
  }) as RuntimePosts;
}

function messageOf(answer: RuntimeAnswer): PostAnswer {
  return answer.error === undefined ? answer : {};
}

function decoded(body: unknown): unknown {
  return typeof body === 'string' ? (parseJson(body) ?? null) : body;
}
