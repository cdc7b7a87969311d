import type { Off } from './events.ts';
import type { Frame } from './frame.ts';
import type { PageView } from './view.ts';

/**
 * Hooks on everything a partition's pages send, sub-frames and workers included. Several listeners may share a
 * hook: they run in the order they were added, each seeing what the earlier ones made of the request, and a
 * cancelled request reaches no further one. A hook that fails lets the request pass unchanged.
 *
 * Each request waits for `beforeSend` and `headersReceived`, which costs a page time: name the `types` that matter.
 * Documents wait in any case. The other hooks only listen.
 *
 * For a navigation, the view's `navigation-started` comes before the first hook.
 */
export interface Requests {
  beforeSend(
    hook: (request: OutgoingRequest) => RequestChange | Promise<RequestChange>,
    filter?: RequestFilter,
  ): Off;
  headersReceived(
    hook: (response: IncomingResponse) => ResponseChange | Promise<ResponseChange>,
    filter?: RequestFilter,
  ): Off;
  /**
   * Judges the cookies of each response without holding it up: the engine has stored them by then, and those that the
   * hook gives back are removed again a moment later. Works for requests that wait for `beforeSend`.
   */
  cookiesReceived(
    hook: (response: RequestInfo, setCookies: readonly string[]) => readonly string[],
    filter?: RequestFilter,
  ): Off;
  /**
   * Tells of each request, and of each redirect, without holding it up. Whoever names the schemes `ws` and `wss` also
   * hears of each message that a page sends through a web socket.
   */
  sent(listener: (request: SentRequest) => void, filter?: RequestFilter): Off;
  redirected(listener: (redirect: RequestRedirect) => void, filter?: RequestFilter): Off;
  /** Tells as soon as the site has answered. Whether that counts as completed depends on the page's reading it. */
  answered(listener: (response: AnsweredRequest) => void, filter?: RequestFilter): Off;
  completed(listener: (response: CompletedRequest) => void, filter?: RequestFilter): Off;
  failed(listener: (failure: FailedRequest) => void, filter?: RequestFilter): Off;
}

export interface RequestFilter {
  /** Schemes without colon; http and https unless told otherwise. */
  readonly schemes?: readonly string[];
  readonly types?: readonly ResourceType[];
}

export type ResourceType =
  | 'main-frame'
  | 'sub-frame'
  | 'stylesheet'
  | 'script'
  | 'image'
  | 'font'
  | 'media'
  | 'fetch'
  | 'websocket'
  | 'ping'
  | 'other';

export interface RequestInfo {
  /** Stays the same over redirects. */
  readonly id: number;
  readonly url: string;
  readonly method: string;
  readonly type: ResourceType;
  /** Absent for a worker that no page owns. */
  readonly view: PageView | undefined;
  readonly frame: Frame | undefined;
  readonly referrer: string;
}

/** The headers of a message, in the order they travel; a name may occur more than once. */
export type HeaderList = readonly (readonly [name: string, value: string])[];

export interface OutgoingRequest extends RequestInfo {
  readonly headers: HeaderList;
}

/** What becomes of a request. Nothing means: as it is. */
export type RequestChange =
  undefined | { readonly cancel: true } | { readonly redirectTo: string } | PassedRequest;

export interface PassedRequest {
  readonly headers: HeaderList;
  /** Where the answer is taken from. For the page it still comes from the address that it asked for. */
  readonly answeredBy?: string;
}

export interface IncomingResponse extends RequestInfo {
  readonly status: number;
  readonly headers: HeaderList;
}

export type ResponseChange = undefined | { readonly cancel: true } | { readonly headers: HeaderList };

export interface RequestRedirect extends RequestInfo {
  readonly status: number;
  readonly redirectUrl: string;
}

export interface SentRequest extends RequestInfo {
  /** What goes with it, unless that is a file, or a message on a WebSocket. */
  readonly body: string | undefined;
}

export interface AnsweredRequest extends SentRequest {
  readonly status: number;
}

export interface CompletedRequest extends RequestInfo {
  readonly status: number;
  readonly fromCache: boolean;
}

export interface FailedRequest extends RequestInfo {
  /** The engine's name for it, such as `net::ERR_TOO_MANY_REDIRECTS`. */
  readonly error: string;
}
