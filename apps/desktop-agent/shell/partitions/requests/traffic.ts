import type { EngineConnection, EngineSession, Payload } from '../../engine/connection.ts';
import { ignoreGone } from '../../engine/errors.ts';
import { INSTALL_HOST } from '../../engine/installation.ts';
import type { Internals, PageGate, PageSession } from '../../internals.ts';
import { names } from '../../pages/page-program.ts';
import type {
  Credentials,
  HeaderList,
  PassedRequest,
  RequestChange,
  RequestInfo,
  ResponseChange,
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

/**
 * Has the engine stop every document before it is asked for. Documents always pass, because pages may object
 * to them, and so that a server's question for a password comes to us and not as a box of the engine's.
 */
const DOCUMENTS = { urlPattern: '*', resourceType: 'Document', requestStage: 'Request' } as const;
const OWN_QUESTIONS = { urlPattern: `*${names.askPath}`, requestStage: 'Request' } as const;
const REQUESTS = { urlPattern: 'http*', requestStage: 'Request' } as const;
const RESPONSES = { urlPattern: 'http*', requestStage: 'Response' } as const;
const DOCUMENT_RESPONSES = { ...RESPONSES, resourceType: 'Document' } as const;

const EMPTY_DOCUMENT = {
  responseCode: 200,
  responseHeaders: inEngineWords([
    ['Content-Type', 'text/html'],
    ['Cache-Control', 'no-store'],
  ]),
  body: '',
};

export function createTraffic({ internals, signIn }: TrafficParts): Traffic {
  const { engine, sessions, takeQuestion } = internals;
  const partitions = new Map<string, RequestHooks>();
  const ids = createRequestIds();
  /**
   * The cookies that a response sets, by the engine's id of the request; told a moment before the response
   * itself.
   */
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
      DOCUMENTS,
      all.every(({ beforeSend }) => beforeSend.onlyDocuments) ? OWN_QUESTIONS : REQUESTS,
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

  async function pass({ root }: EngineConnection, paused: Paused): Promise<void> {
    const { requestId, frameId, request, resourceType: type } = paused;
    const question = takeQuestion(request.postData ?? '');
    if (question) {
      const body = Buffer.from(await question).toString('base64');
      await root.send('Fetch.fulfillRequest', { requestId, responseCode: 200, body });
    } else if (type === 'Document' && sessions.postponeDocument(frameId, request.url))
      await root.send('Fetch.fulfillRequest', { requestId, ...EMPTY_DOCUMENT });
    else if (paused.responseErrorReason) await root.send('Fetch.continueRequest', { requestId });
    else {
      const gate = type === 'Document' ? sessions.gate(frameId) : undefined;
      const passOn = paused.responseStatusCode === undefined ? passRequest : passResponse;
      await passOn(root, paused, gate);
    }
  }

  /**
   * Whether a page asks for a document of ours that is not for it. Other requests, and other names for the same port,
   * the servers refuse themselves.
   */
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

  async function passRequest(root: EngineSession, paused: Paused, gate?: PageGate): Promise<void> {
    const { requestId, networkId, request, redirectedRequestId } = paused;
    const refuse = (errorReason: 'Aborted' | 'AccessDenied' | 'BlockedByClient') =>
      root.send('Fetch.failRequest', { requestId, errorReason });
    const document = {
      url: `${request.url}${request.urlFragment ?? ''}`,
      redirected: redirectedRequestId !== undefined,
    };
    if (gate && !(await gate.mayAsk(document))) return void (await refuse('Aborted'));
    const info = describe(paused);
    if (info && isTrespassing(info)) return void (await refuse('AccessDenied'));

    if (networkId && info && hooksOf(info)?.cookiesReceived.empty === false)
      sent.set(networkId, [...(sent.get(networkId) ?? []), info]);
    const change = info && (await changeRequest(info, requestHeaders(request.headers)));
    if (change && 'cancel' in change) return void (await refuse('BlockedByClient'));
    if (change && 'redirectTo' in change) {
      const responseHeaders = [{ name: 'Location', value: change.redirectTo }];
      const answer = { requestId, responseCode: 307, responseHeaders };
      return void (await root.send('Fetch.fulfillRequest', answer));
    }
    await root.send('Fetch.continueRequest', {
      requestId,
      ...(change && { headers: inEngineWords(withoutCookies(change.headers, request)) }),
      ...(change?.answeredBy && { url: change.answeredBy }),
      ...(gate?.judgesAnswer(request.url) && { interceptResponse: true }),
    });
  }

  /** Asks the hooks how a request is to go on. Each hook sees the headers that those before it left. */
  async function changeRequest(info: RequestInfo, headers: HeaderList): Promise<RequestChange> {
    let change: PassedRequest | undefined;
    for (const hook of hooksOf(info)?.beforeSend.concerned(info) ?? []) {
      const next = await safely(hook, { ...info, headers: change?.headers ?? headers });
      if (next && !('headers' in next)) return next;
      change = next ? { ...change, ...next } : change;
    }
    return change;
  }

  async function passResponse(root: EngineSession, paused: Paused, gate?: PageGate): Promise<void> {
    const { requestId, request, responseStatusCode: status = 0 } = paused;
    const refuse = (errorReason: 'Aborted' | 'BlockedByResponse') =>
      root.send('Fetch.failRequest', { requestId, errorReason });
    const told = (paused.responseHeaders ?? []).map(({ name, value }) => [name, value] as const);
    const info = describe(paused);
    const change = info && (await changeResponse(info, status, told, paused.networkId));
    if (change && 'cancel' in change) return void (await refuse('BlockedByResponse'));
    const answer = { url: request.url, status, headers: change?.headers ?? told };
    if ((await gate?.judge(answer)) === 'refused') return void (await refuse('Aborted'));
    const headers = change?.headers;
    await root.send('Fetch.continueResponse', {
      requestId,
      ...(headers && {
        responseCode: status,
        responsePhrase: paused.responseStatusText || 'OK',
        responseHeaders: inEngineWords(headers),
      }),
    });
  }

  async function changeResponse(
    info: RequestInfo,
    status: number,
    told: HeaderList,
    networkId = '',
  ): Promise<ResponseChange> {
    const setCookies = cookiesSet.get(networkId) ?? [];
    cookiesSet.delete(networkId);
    const before = withCookies(told, setCookies);
    let headers = before;
    for (const hook of hooksOf(info)?.headersReceived.concerned(info) ?? []) {
      const change = await safely(hook, { ...info, status, headers });
      if (change && 'cancel' in change) return change;
      headers = change?.headers ?? headers;
    }
    if (headers === before) return undefined;
    if (info.view)
      await takeBackCookies(sessions.session(info.view), info.url, withheldCookies(setCookies, headers));
    return { headers };
  }

  function hooksOf({ view }: RequestInfo): RequestHooks | undefined {
    return view && partitions.get(view.partition);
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

/**
 * The headers with which a request goes on. The engine puts back the cookies that somebody took away, unless it is
 * given empty ones.
 */
function withoutCookies(headers: HeaderList, before: Paused['request']): HeaderList {
  const hasCookies = headers.some(([name]) => name.toLowerCase() === 'cookie');
  return hasCookies || !before.headers.Cookie ? headers : [...headers, ['Cookie', '']];
}

/** Asks a hook. One that fails lets the request pass. */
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
  /** Our own id for a request. The engine keeps its one over redirects. */
  of(engineId: string): number;
  forget(engineId: string): void;
}

/** How many requests are remembered at once. Some requests never tell their end. */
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
