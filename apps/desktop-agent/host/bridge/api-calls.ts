import { isPlainRecord } from '#shared/bridge/bounded-value.ts';
import { API_PROGRESS_EVENT } from '#shared/bridge/host-events.ts';
import {
  type ApiProgressPayload,
  BRIDGE_ERROR_CODE,
  type BridgeCall,
  type BridgeReply,
  type BridgeValue,
  errorResult,
  okResult,
} from '#shared/bridge/protocol.ts';
import type { ApiDispatchResult } from '#shared/processes/api-dispatch.ts';
import type { PageView } from '#shell/types/index.ts';
import type { HostEvents } from './host-events.ts';
import type { RuntimeAnswer, RuntimeCalls } from './runtime-calls.ts';

/** Calls of runtime routes on behalf of pages. */
export interface ApiCalls {
  /** Never fails: whatever goes wrong on the way is in the reply. Without a caller the host asks for itself. */
  forwardBridgeApiCall(envelope: BridgeCall, caller?: PageView): Promise<BridgeReply<ApiDispatchResult>>;
  /** Does nothing when the page has no such call in flight. */
  cancelBridgeApiCall(caller: PageView, id: string): void;
  /** The page is gone for good, and nobody is left who wants the answers. */
  cancelCallsOf(caller: PageView): void;
}

export function createApiCalls(
  runtime: RuntimeCalls,
  events: HostEvents,
  absence: () => Promise<void> | undefined = () => undefined,
): ApiCalls {
  /** Calls that wait for another runtime, with what ends the wait. */
  const waiting = new Map<string, () => void>();

  async function forwardBridgeApiCall(
    envelope: BridgeCall,
    caller?: PageView,
  ): Promise<BridgeReply<ApiDispatchResult>> {
    const { id, method } = envelope;
    const requestId = requestIdOf(caller, id);
    logJobSearch(envelope, requestId);
    const answer = await askNext(envelope, requestId, caller);
    // What only reads can be asked again of the runtime that takes the place of one that died over it.
    const isLost = answer.error !== undefined && absence() !== undefined;
    const isAskedAgain = isLost && method.startsWith('GET ');
    return replyOf(id, isAskedAgain ? await askNext(envelope, requestId, caller) : answer);
  }

  /** Asks the runtime, or the one that is about to take its place. */
  async function askNext(envelope: BridgeCall, requestId: string, caller?: PageView): Promise<RuntimeAnswer> {
    const back = absence();
    if (back && !(await isStillWanted(requestId, back))) return { error: 'This request was cancelled.' };
    return ask(envelope, requestId, caller);
  }

  async function isStillWanted(requestId: string, back: Promise<void>): Promise<boolean> {
    const cancelled = new Promise<false>((resolve) => waiting.set(requestId, () => resolve(false)));
    try {
      return await Promise.race([back.then(() => true), cancelled]);
    } finally {
      waiting.delete(requestId);
    }
  }

  function ask(
    { id, method, args }: BridgeCall,
    requestId: string,
    caller?: PageView,
  ): Promise<RuntimeAnswer> {
    return new Promise((settled) => {
      const started = runtime.start({
        requestId,
        ...routeOf(method),
        ...argumentOf(args),
        onProgress: (progress) => {
          const payload: ApiProgressPayload = { id, progress };
          if (caller) events.pushToPage(caller, API_PROGRESS_EVENT, payload);
        },
        settled,
      });
      if (!started) settled({ error: 'The local runtime is not available.' });
    });
  }

  return Object.freeze({
    forwardBridgeApiCall,
    cancelBridgeApiCall(caller: PageView, id: string) {
      const requestId = requestIdOf(caller, id);
      waiting.get(requestId)?.();
      runtime.cancel(requestId);
    },
    cancelCallsOf(caller: PageView) {
      const prefix = requestIdOf(caller, '');
      for (const [requestId, cancel] of waiting) if (requestId.startsWith(prefix)) cancel();
      runtime.cancelAll(prefix);
    },
  });
}

/** The id of a call in the whole host. Pages choose theirs alone, so two of them may choose the same one. */
function requestIdOf(caller: PageView | undefined, id: string): string {
  return `bridge:${caller?.id ?? 'main'}:${id}`;
}

function routeOf(method: string): { method: string; url: string } {
  const space = method.indexOf(' ');
  return space < 0 ? { method, url: '/' } : { method: method.slice(0, space), url: method.slice(space + 1) };
}

function argumentOf(args: readonly BridgeValue[] = []): { headers: Record<string, string>; body?: unknown } {
  const [argument] = args;
  if (!isPlainRecord(argument)) return { headers: {} };
  return { headers: headersOf(argument.headers), body: argument.body };
}

function headersOf(headers: unknown): Record<string, string> {
  const entries = Object.entries(isPlainRecord(headers) ? headers : {});
  return Object.fromEntries(entries.map(([name, value]) => [name, String(value)]));
}

function replyOf(id: string, answer: RuntimeAnswer): BridgeReply<ApiDispatchResult> {
  if (answer.error !== undefined) return errorResult(id, BRIDGE_ERROR_CODE.INTERNAL_ERROR, answer.error);
  const { status, headers, body } = answer;
  return okResult(id, { status, headers, body });
}

/**
 * Logs that a job search has begun. Such a search runs for minutes; the line ties what the page saw to what
 * the runtime logged.
 */
function logJobSearch({ method, args }: BridgeCall, requestId: string): void {
  if (!method.includes('/api/job-search/chat')) return;
  const { body } = argumentOf(args);
  const taskId = (isPlainRecord(body) && body.taskId) || null;
  console.log(JSON.stringify({ event: 'job_search_bridge_dispatch', taskId, requestId }));
}
