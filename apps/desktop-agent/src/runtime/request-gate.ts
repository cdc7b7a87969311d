import type { RuntimeStartupSnapshot } from '#shared/processes/startup.ts';
import { USER_MESSAGE_ID_HEADER } from '#shared/turns/request.ts';
import { withUserMessageContext } from '../execution/user-message.ts';
import { hasJsonContentType, hasMultipartContentType } from './body-readers.ts';
import type { RequestHandler } from './dispatch.ts';
import { sendFailure } from './request-failure.ts';
import type { RouteHandler, RouteReply, RouteRequest } from './route.ts';
import { sendJson } from './send-json.ts';
import { isAuthorizedApiRequest } from './session.ts';
import type { RuntimeSettings } from './settings.ts';

const WITH_BODY = new Set(['POST', 'PUT', 'PATCH']);

/** Lets a call through to the routes or answers it itself. Every call gets its answer, whatever happens to it. */
export function createRequestGate({
  settings,
  snapshot,
  routes,
}: {
  settings: RuntimeSettings;
  snapshot: () => RuntimeStartupSnapshot;
  /** Asked for only when the runtime is ready. */
  routes: () => RouteHandler;
}): RequestHandler {
  return (request, reply) =>
    withUserMessageContext(request.headers[USER_MESSAGE_ID_HEADER], () => handle(request, reply));

  async function handle(request: RouteRequest, reply: RouteReply): Promise<void> {
    try {
      if (refuse(request, reply)) return;
      if (answerStartup(request, reply)) return;
      await routes()(request, reply);
    } catch (error) {
      sendFailure(reply, error);
    }
  }

  function refuse(request: RouteRequest, reply: RouteReply): boolean {
    if (!request.url.startsWith('/api/') || isPublic(request)) return false;
    if (!request.bridgeAuthorized && !isAuthorizedApiRequest(request, settings)) {
      sendJson(reply, 403, { ok: false, error: 'Forbidden.' });
      return true;
    }
    if (WITH_BODY.has(request.method) && !hasReadableBody(request)) {
      sendJson(reply, 415, { ok: false, error: 'Requests must use a supported content type.' });
      return true;
    }
    return false;
  }

  function answerStartup(request: RouteRequest, reply: RouteReply): boolean {
    const current = snapshot();
    if (isGet(request, '/api/health')) {
      sendJson(reply, 200, { ok: true, environment: settings.environment, runtime: current });
      return true;
    }
    if (isGet(request, '/api/startup-status')) {
      sendJson(reply, 200, current);
      return true;
    }
    if (current.state === 'ready') return false;
    sendNotReady(reply, current);
    return true;
  }
}

export function sendNotReady(reply: RouteReply, snapshot: RuntimeStartupSnapshot): void {
  const { state, stage, retryable, message } = snapshot;
  sendJson(reply, 503, { ok: false, code: 'RUNTIME_NOT_READY', state, stage, retryable, message });
}

/**
 * Whether a route is open to all. Start-up is watched before there is a session, and authorisation comes back from a
 * browser that has none.
 */
function isPublic(request: RouteRequest): boolean {
  return (
    isGet(request, '/api/health') ||
    isGet(request, '/api/startup-status') ||
    isGet(request, '/api/connections/provider/callback') ||
    request.url.startsWith('/api/connections/google-calendar/callback')
  );
}

function isGet({ method, url }: RouteRequest, path: string): boolean {
  return method === 'GET' && url.split('?', 1)[0] === path;
}

function hasReadableBody(request: RouteRequest): boolean {
  if (hasJsonContentType(request)) return true;
  return request.url === '/api/voice/transcribe' && hasMultipartContentType(request);
}
