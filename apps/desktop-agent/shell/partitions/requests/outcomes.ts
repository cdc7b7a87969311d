import type { EngineSession, Payload } from '../../engine/connection.ts';
import type { Frame, PageView, RequestInfo } from '../../types/index.ts';
import { referrerOf, resourceType } from './describe-request.ts';
import type { RequestHooks } from './hooks.ts';

export interface OutcomeParts {
  readonly hooks: () => RequestHooks | undefined;
  readonly frame: (frameId: string) => Frame | undefined;
  readonly id: (engineId: string) => number;
  /** Nothing more will be told of the request. */
  readonly over: (engineId: string) => void;
}

interface Outcome {
  readonly info: RequestInfo;
  readonly body: string | undefined;
  status: number;
  fromCache: boolean;
}

/** Tells what became of the requests of one page, frame or worker. */
export function followOutcomes(session: EngineSession, view: PageView, parts: OutcomeParts): void {
  const open = new Map<string, Outcome>();

  session.on('Network.requestWillBeSent', (sent) => {
    const hooks = parts.hooks();
    if (!hooks) return;
    const { redirected, answered, completed, failed } = hooks;
    const hasOutcomes = ![redirected, answered, completed, failed].every(({ empty }) => empty);
    if (!hasOutcomes && hooks.sent.empty) return;
    const { requestId, redirectResponse, request } = sent;
    const info = describe(sent);
    const { postData: body } = request;
    for (const tell of hooks.sent.concerned(info)) tell({ ...info, body });
    if (!hasOutcomes) return;
    const before = open.get(requestId);
    open.set(requestId, { info, body, status: 0, fromCache: false });
    if (!before || !redirectResponse) return;
    const redirect = { ...before.info, status: redirectResponse.status, redirectUrl: request.url };
    for (const tell of hooks.redirected.concerned(before.info)) tell(redirect);
  });
  session.on('Network.responseReceived', ({ requestId, response }) => {
    const outcome = open.get(requestId);
    if (!outcome) return;
    outcome.status = response.status;
    outcome.fromCache = response.fromDiskCache === true || response.fromPrefetchCache === true;
    const { info, body, status } = outcome;
    for (const tell of parts.hooks()?.answered.concerned(info) ?? []) tell({ ...info, body, status });
  });
  session.on('Network.loadingFinished', ({ requestId }) => {
    const outcome = close(requestId);
    if (!outcome) return;
    const { info, status, fromCache } = outcome;
    for (const tell of parts.hooks()?.completed.concerned(info) ?? []) tell({ ...info, status, fromCache });
  });
  session.on('Network.loadingFailed', ({ requestId, errorText }) => {
    const outcome = close(requestId);
    if (!outcome) return;
    for (const tell of parts.hooks()?.failed.concerned(outcome.info) ?? [])
      tell({ ...outcome.info, error: errorText });
  });

  const sockets = new Map<string, string>();
  session.on('Network.webSocketCreated', ({ requestId, url }) => void sockets.set(requestId, url));
  session.on('Network.webSocketClosed', ({ requestId }) => void sockets.delete(requestId));
  session.on('Network.webSocketFrameSent', ({ requestId }) => {
    const url = sockets.get(requestId);
    const hooks = parts.hooks();
    if (!url || !hooks || hooks.sent.empty) return;
    const message: RequestInfo = {
      id: parts.id(requestId),
      url,
      method: 'GET',
      type: 'websocket',
      view,
      frame: undefined,
      referrer: '',
    };
    for (const tell of hooks.sent.concerned(message)) tell({ ...message, body: undefined });
  });

  function close(requestId: string): Outcome | undefined {
    const outcome = open.get(requestId);
    open.delete(requestId);
    parts.over(requestId);
    return outcome;
  }

  function describe(sent: Payload<'Network.requestWillBeSent'>): RequestInfo {
    const { requestId, request, type, frameId } = sent;
    return {
      id: parts.id(requestId),
      url: request.url,
      method: request.method,
      type: resourceType(type, frameId, view),
      view,
      frame: frameId === undefined ? undefined : parts.frame(frameId),
      referrer: referrerOf(request.headers),
    };
  }
}
