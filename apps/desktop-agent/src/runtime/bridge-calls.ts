import type { HostRequest } from '#shared/processes/messages.ts';
import { requestCancelledError } from '../execution/request-cancellation.ts';
import { dispatchDesktopRequest, type RequestHandler } from './dispatch.ts';
import type { HostLink } from './host-link.ts';

/** Answers the API calls that the host passes on. Only the host can write to the channel, and it has checked the sender. */
export function installBridgeCalls(host: HostLink, handle: RequestHandler): void {
  const inFlightBridgeApiCalls = new Map<string, AbortController>();

  host.listen((message) => {
    if (message.type === 'orvan-api:cancel') {
      inFlightBridgeApiCalls.get(message.requestId)?.abort(requestCancelledError());
    }
    if (message.type === 'orvan-api:dispatch' && message.requestId) void answer(message);
  });

  async function answer({ requestId, method, url, headers, body }: HostRequest<'orvan-api:dispatch'>) {
    const controller = new AbortController();
    inFlightBridgeApiCalls.set(requestId, controller);
    try {
      const result = await dispatchDesktopRequest(handle, {
        method,
        url,
        headers,
        body,
        signal: controller.signal,
        bridgeAuthorized: true,
        onProgress: (progress) => host.send({ type: 'orvan-api:progress', requestId, progress }),
      });
      host.send({ type: 'orvan-api:dispatch-result', requestId, ...result });
    } catch (error) {
      host.send({
        type: 'orvan-api:dispatch-result',
        requestId,
        status: 500,
        headers: {},
        body: { ok: false, error: error instanceof Error ? error.message : String(error) },
      });
    } finally {
      inFlightBridgeApiCalls.delete(requestId);
    }
  }
}
