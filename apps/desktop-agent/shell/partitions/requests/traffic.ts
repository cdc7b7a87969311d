import type { EngineConnection, EngineSession, Payload } from '../../engine/connection.ts';
import { ignoreGone } from '../../engine/errors.ts';
import { INSTALL_HOST } from '../../engine/installation.ts';
import type { Internals, PageSession } from '../../internals.ts';
import type {
  Credentials,
  HeaderList,
  RequestInfo,
  ServerReservation,
  SignInRequest,
} from '../../types/index.ts';
import { inEngineWords, referrerOf, requestHeaders, resourceType } from './describe-request.ts';
import { createRequestHooks, type RequestHooks } from './hooks.ts';
import { followOutcomes } from './outcomes.ts';
import { takeBackCookies, withCookies, withheldCookies } from './set-cookies.ts';

type Paused = Payload<'Fetch.requestPaused'>;
type SignIn = Payload<'Fetch.authRequired'>;

/** Everything that pages of all partitions send passes here, each request to the hooks of its own partition. */
export interface Traffic {
  hooks(partition: string): RequestHooks;
  reserveServers(reservation: ServerReservation): void;
}

export interface TrafficParts {
  readonly internals: Internals;
  readonly signIn: (partition: string, request: SignInRequest) => Promise<Credentials | undefined>;
}

/** Documents always pass, so that a server's question for a password comes to us and not as a box of the engine's. */
const DOCUMENTS = { urlPattern: 'http*', resourceType: 'Document', requestStage: 'Request' } as const;
const REQUESTS = { urlPattern: 'http*', requestStage: 'Request' } as const;
const RESPONSES = { urlPattern: 'http*', requestStage: 'Response' } as const;
const DOCUMENT_RESPONSES = { ...DOCUMENTS, requestStage: 'Response' } as const;

const EMPTY_DOCUMENT = {
  responseCode: 200,
  responseHeaders: inEngineWords([
    ['Content-Type', 'text/html'],
    ['Cache-Control', 'no-store'],
  ]),
  body: '',
};

export function createTraffic({ internals, signIn }: TrafficParts): Traffic {
  const { engine, sessions } = internals;
  const partitions = new Map<string, RequestHooks>();
  const ids = createRequestIds();
  /** By the engine's id of the request; told a moment before the response itself. */
  const cookiesSet = new Map<string, readonly string[]>();
  /** By the same id: what was sent for a request and its redirects, as long as somebody judges their cookies. */
  const sent = new Map<string, RequestInfo[]>();
  let reservation: ServerReservation | undefined;

  engine.onStart(async (connection) => {
    const { root } = connection;
    root.on('Fetch.requestPaused', (paused) => void pass(connection, paused).catch(ignoreGone));
    root.on('Fetch.authRequired', (question) => void answerSignIn(connection, question).catch(ignoreGone));
    await enable(connection);
  });
  sessions.prepare(async (page) => {
    if (page.kind === 'worker' || page.kind === 'service-worker') await page.session.send('Network.enable');
    listen(page);
  });

  function listen({ session, view }: PageSession): void {
    session.on('Network.responseReceivedExtraInfo', ({ requestId, headers, statusCode }) => {
      const cookies = (headers['Set-Cookie'] ?? headers['set-cookie'])?.split('\n');
      const hooks = partitions.get(view.partition);
      if (cookies && hooks?.headersReceived.empty === false) cookiesSet.set(requestId, cookies);
      // The answers come in the order of the requests; only the last one is no redirect.
      const own = sent.get(requestId) ?? [];
      const info = statusCode >= 300 && statusCode < 400 ? own.shift() : own.at(-1);
      if (!cookies || !info || !hooks) return;
      const unwanted = hooks.cookiesReceived.concerned(info).flatMap((hook) => hook(info, cookies));
      takeBackCookies(session, info.url, unwanted).catch(ignoreGone);
    });
    followOutcomes(session, view, {
      hooks: () => partitions.get(view.partition),
      frame: (frameId) => sessions.find(frameId)?.frame,
      id: ids.of,
      over(requestId) {
        ids.forget(requestId);
        cookiesSet.delete(requestId);
        sent.delete(requestId);
      },
    });
  }

  async function enable({ root }: EngineConnection): Promise<void> {
    const all = [...partitions.values()];
    const responses = all.map(({ headersReceived }) => headersReceived).filter(({ empty }) => !empty);
    const patterns = [
      all.every(({ beforeSend }) => beforeSend.onlyDocuments) ? DOCUMENTS : REQUESTS,
      ...(responses.length === 0
        ? []
        : [responses.every(({ onlyDocuments }) => onlyDocuments) ? DOCUMENT_RESPONSES : RESPONSES]),
    ];
    await root.send('Fetch.enable', { patterns, handleAuthRequests: true });
  }

  function hooksChanged(): void {
    let connection: EngineConnection;
    try {
      connection = engine.connection;
    } catch {
      return; // Its start will see to it.
    }
    enable(connection).catch(ignoreGone);
  }

  async function pass(connection: EngineConnection, paused: Paused): Promise<void> {
    const { root } = connection;
    const { requestId } = paused;
    if (paused.resourceType === 'Document' && sessions.postponeDocument(paused.frameId, paused.request.url))
      return void (await root.send('Fetch.fulfillRequest', { requestId, ...EMPTY_DOCUMENT }));
    const isResponse = paused.responseStatusCode !== undefined || paused.responseErrorReason !== undefined;
    const info = describe(paused);
    if (info && !isResponse && isTrespassing(info))
      return void (await root.send('Fetch.failRequest', { requestId, errorReason: 'AccessDenied' }));
    const hooks = info?.view && partitions.get(info.view.partition);
    if (!info || !hooks || paused.responseErrorReason)
      await root.send('Fetch.continueRequest', { requestId });
    else if (isResponse) await passResponse(root, paused, info, hooks);
    else await passRequest(root, paused, info, hooks);
  }

  /** Only documents are looked at: other requests, and other names for the same port, the servers refuse themselves. */
  function isTrespassing({ url, type, view }: RequestInfo): boolean {
    if (type !== 'main-frame' && type !== 'sub-frame') return false;
    if (view && reservation?.partitions.includes(view.partition)) return false;
    const { localBlankPage } = engine;
    if (url === localBlankPage && view?.state.url === '') return false;
    const own = [`http://${INSTALL_HOST}`, localBlankPage, ...(reservation?.addresses() ?? [])];
    const wanted = new URL(url);
    const isOwn = own.some((address) => URL.parse(address)?.host === wanted.host);
    return isOwn && reservation?.isPublic?.(wanted) !== true;
  }

  function describe({ networkId, requestId, frameId, request, resourceType: type }: Paused) {
    const found = sessions.find(frameId);
    if (!found) return undefined;
    const { view, frame } = found;
    const info: RequestInfo = {
      id: ids.of(networkId ?? requestId),
      url: request.url,
      method: request.method,
      type: resourceType(type, frameId, view),
      view,
      frame,
      referrer: referrerOf(request.headers),
    };
    return info;
  }

  async function passRequest(
    root: EngineSession,
    { requestId, networkId, request }: Paused,
    info: RequestInfo,
    hooks: RequestHooks,
  ): Promise<void> {
    if (networkId && !hooks.cookiesReceived.empty)
      sent.set(networkId, [...(sent.get(networkId) ?? []), info]);
    let headers: HeaderList | undefined;
    for (const hook of hooks.beforeSend.concerned(info)) {
      const change = await safely(hook, { ...info, headers: headers ?? requestHeaders(request.headers) });
      if (!change) continue;
      if ('headers' in change) headers = change.headers;
      else if ('cancel' in change)
        return void (await root.send('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' }));
      else {
        const responseHeaders = [{ name: 'Location', value: change.redirectTo }];
        return void (await root.send('Fetch.fulfillRequest', {
          requestId,
          responseCode: 307,
          responseHeaders,
        }));
      }
    }
    await root.send('Fetch.continueRequest', {
      requestId,
      ...(headers && { headers: inEngineWords(withoutCookies(headers, request)) }),
    });
  }

  async function passResponse(
    root: EngineSession,
    {
      requestId,
      networkId = '',
      responseStatusCode: status = 0,
      responseStatusText,
      responseHeaders = [],
    }: Paused,
    info: RequestInfo,
    hooks: RequestHooks,
  ): Promise<void> {
    const setCookies = cookiesSet.get(networkId) ?? [];
    cookiesSet.delete(networkId);
    const told = responseHeaders.map(({ name, value }) => [name, value] as const);
    let headers = withCookies(told, setCookies);
    let changed = false;
    for (const hook of hooks.headersReceived.concerned(info)) {
      const change = await safely(hook, { ...info, status, headers });
      if (!change) continue;
      if ('cancel' in change)
        return void (await root.send('Fetch.failRequest', { requestId, errorReason: 'BlockedByResponse' }));
      headers = change.headers;
      changed = true;
    }
    if (!changed) return void (await root.send('Fetch.continueResponse', { requestId }));
    if (info.view)
      await takeBackCookies(sessions.session(info.view), info.url, withheldCookies(setCookies, headers));
    await root.send('Fetch.continueResponse', {
      requestId,
      responseCode: status,
      responsePhrase: responseStatusText || 'OK',
      responseHeaders: inEngineWords(headers),
    });
  }

  async function answerSignIn({ root }: EngineConnection, question: SignIn): Promise<void> {
    const { requestId, frameId, request, authChallenge } = question;
    const view = sessions.find(frameId)?.view;
    const { realm, scheme, source } = authChallenge;
    const asked = { view, url: request.url, realm, scheme, proxy: source === 'Proxy' };
    const credentials = view && (await signIn(view.partition, asked));
    await root.send('Fetch.continueWithAuth', {
      requestId,
      authChallengeResponse: credentials
        ? { response: 'ProvideCredentials', ...credentials }
        : { response: 'CancelAuth' },
    });
  }

  return Object.freeze({
    reserveServers(next: ServerReservation) {
      reservation = next;
    },
    hooks(partition: string) {
      const hooks = partitions.get(partition) ?? createRequestHooks(hooksChanged);
      partitions.set(partition, hooks);
      return hooks;
    },
  });
}

/** The engine puts back the cookies that somebody took away, unless it is given empty ones. */
function withoutCookies(headers: HeaderList, before: Paused['request']): HeaderList {
  const hasCookies = headers.some(([name]) => name.toLowerCase() === 'cookie');
  return hasCookies || !before.headers.Cookie ? headers : [...headers, ['Cookie', '']];
}

/** A hook that fails lets the request pass. */
async function safely<Request, Change>(
  hook: (request: Request) => Change | Promise<Change>,
  request: Request,
): Promise<Change | undefined> {
  try {
    return await hook(request);
  } catch (error) {
    console.error('[Orvanta] A request hook failed:', error);
    return undefined;
  }
}

interface RequestIds {
  /** The engine keeps its own id over redirects. */
  of(engineId: string): number;
  forget(engineId: string): void;
}

/** Some requests never tell their end. */
const MOST_KNOWN = 10_000;

function createRequestIds(): RequestIds {
  const known = new Map<string, number>();
  let last = 0;
  return {
    of(engineId) {
      const id = known.get(engineId) ?? ++last;
      known.set(engineId, id);
      const [oldest] = known.keys();
      if (known.size > MOST_KNOWN && oldest !== undefined) known.delete(oldest);
      return id;
    },
    forget: (engineId) => void known.delete(engineId),
  };
}
