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

export function createApiCalls(runtime: RuntimeCalls, events: HostEvents): ApiCalls {
  function forwardBridgeApiCall(
    envelope: BridgeCall,
    caller?: PageView,
  ): Promise<BridgeReply<ApiDispatchResult>> {
    const { id } = envelope;
    const requestId = requestIdOf(caller, id);
    logJobSearch(envelope, requestId);
    return new Promise((resolve) => {
      const started = runtime.start({
        requestId,
        ...routeOf(envelope.method),
        ...argumentOf(envelope.args),
        onProgress: (progress) => {
          const payload: ApiProgressPayload = { id, progress };
          if (caller) events.pushToPage(caller, API_PROGRESS_EVENT, payload);
        },
        settled: (answer) => resolve(replyOf(id, answer)),
      });
      if (!started) resolve(replyOf(id, { error: 'The local runtime is not available.' }));
    });
  }

  return Object.freeze({
    forwardBridgeApiCall,
    cancelBridgeApiCall: (caller: PageView, id: string) => runtime.cancel(requestIdOf(caller, id)),
    cancelCallsOf: (caller: PageView) => runtime.cancelAll(requestIdOf(caller, '')),
  });
}

/** Pages choose their call ids alone, so two of them may choose the same one. */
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

/** Such a search runs for minutes; the line ties what the page saw to what the runtime logged. */
function logJobSearch({ method, args }: BridgeCall, requestId: string): void {
  if (!method.includes('/api/job-search/chat')) return;
  const { body } = argumentOf(args);
  const taskId = (isPlainRecord(body) && body.taskId) || null;
  console.log(JSON.stringify({ event: 'job_search_bridge_dispatch', taskId, requestId }));
}
