import type {
  AnsweredRequest,
  CompletedRequest,
  FailedRequest,
  IncomingResponse,
  Off,
  OutgoingRequest,
  RequestChange,
  RequestFilter,
  RequestInfo,
  RequestRedirect,
  Requests,
  ResourceType,
  ResponseChange,
  SentRequest,
} from '../../types/index.ts';

type Answering<Request, Change> = (request: Request) => Change | Promise<Change>;

type CookieHook = (response: RequestInfo, setCookies: readonly string[]) => readonly string[];

interface Entry<Hook> {
  readonly hook: Hook;
  readonly filter: RequestFilter;
}

/** Everybody who looks at the requests of one partition, in the order they came. */
export interface RequestHooks {
  readonly requests: Requests;
  readonly beforeSend: HookList<Answering<OutgoingRequest, RequestChange>>;
  readonly headersReceived: HookList<Answering<IncomingResponse, ResponseChange>>;
  readonly cookiesReceived: HookList<CookieHook>;
  readonly sent: HookList<(request: SentRequest) => void>;
  readonly redirected: HookList<(redirect: RequestRedirect) => void>;
  readonly answered: HookList<(response: AnsweredRequest) => void>;
  readonly completed: HookList<(response: CompletedRequest) => void>;
  readonly failed: HookList<(failure: FailedRequest) => void>;
}

export interface HookList<Hook> {
  readonly empty: boolean;
  /** Whether it needs to see nothing but pages and frames. */
  readonly onlyDocuments: boolean;
  add(hook: Hook, filter?: RequestFilter): Off;
  concerned(request: RequestInfo): readonly Hook[];
}

export function createRequestHooks(changed: () => void): RequestHooks {
  const hooks = {
    beforeSend: createHookList<Answering<OutgoingRequest, RequestChange>>(changed),
    headersReceived: createHookList<Answering<IncomingResponse, ResponseChange>>(changed),
    cookiesReceived: createHookList<CookieHook>(changed),
    sent: createHookList<(request: SentRequest) => void>(changed),
    redirected: createHookList<(redirect: RequestRedirect) => void>(changed),
    answered: createHookList<(response: AnsweredRequest) => void>(changed),
    completed: createHookList<(response: CompletedRequest) => void>(changed),
    failed: createHookList<(failure: FailedRequest) => void>(changed),
  };
  return Object.freeze({
    ...hooks,
    requests: Object.freeze({
      beforeSend: hooks.beforeSend.add,
      headersReceived: hooks.headersReceived.add,
      cookiesReceived: hooks.cookiesReceived.add,
      sent: hooks.sent.add,
      redirected: hooks.redirected.add,
      answered: hooks.answered.add,
      completed: hooks.completed.add,
      failed: hooks.failed.add,
    }),
  });
}

const WEB_SCHEMES = ['http', 'https'];
const DOCUMENT_TYPES: readonly ResourceType[] = ['main-frame', 'sub-frame'];

function createHookList<Hook>(changed: () => void): HookList<Hook> {
  const entries = new Set<Entry<Hook>>();
  return Object.freeze({
    get empty() {
      return entries.size === 0;
    },
    get onlyDocuments() {
      return [...entries].every(({ filter: { types } }) =>
        types?.every((type) => DOCUMENT_TYPES.includes(type)),
      );
    },
    add(hook: Hook, filter: RequestFilter = {}): Off {
      const entry = { hook, filter };
      entries.add(entry);
      changed();
      return () => {
        if (entries.delete(entry)) changed();
      };
    },
    concerned({ url, type }: RequestInfo) {
      const scheme = url.slice(0, url.indexOf(':'));
      return [...entries]
        .filter(({ filter: { schemes = WEB_SCHEMES } }) => schemes.includes(scheme))
        .filter(({ filter: { types } }) => types?.includes(type) ?? true)
        .map(({ hook }) => hook);
    },
  });
}
