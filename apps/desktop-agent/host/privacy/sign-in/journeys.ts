// Keeps cookie blocking out of sign-ins. A journey exempts one document while the person signs in there, never a
// provider's host as such.
import { randomUUID } from 'node:crypto';
import { isWithinDomain } from '#shared/web/web-url.ts';
import type { Cookie, Frame, OutgoingRequest, PageView, Partition, RequestInfo } from '#shell/types/index.ts';
import { cookieHost } from '../trackers/cookie-traits.ts';
import { credentialControlScript, credentialControlsPresentScript } from './credential-controls.in-page.ts';
import { createHeldCookies, type HeldCookies, isHeldFor } from './held-cookies.ts';
import {
  isCallbackReached,
  isReturnLocation,
  oauthRequest,
  type ReturnLocation,
  webUrl,
} from './oauth-request.ts';

const MAX_PENDING_DOCUMENTS = 32;
const SCRIPT_LIMIT_MS = 1_500;

/**
 * How a sign-in began. `explicit`: the host sent the document there. `oauth`: a site did. `credentials`: the person
 * uses a sign-in field, or a saved password was filled in.
 */
export type JourneyKind = 'explicit' | 'oauth' | 'credentials';

interface Journey {
  readonly kind: JourneyKind;
  readonly token: string;
  /** Those that take part. */
  readonly origins: Set<string>;
  readonly callback: ReturnLocation | undefined;
  readonly expectedState: string | undefined;
  frame: Frame;
  currentOrigin: string;
  /** The document request that it follows. */
  requestId?: number;
  /** Settles when the cookies that were withheld before are back. */
  ready?: Promise<void>;
  /** The provider has sent the person back, perhaps on the way to another page of the site. */
  returned?: boolean;
}

/** A document that may yet turn out to be a sign-in. */
interface HeldDocument {
  readonly requestId: number;
  url: string;
  readonly cookies: HeldCookies;
}

export interface SignInJourneys {
  /** Exempts a document that begins a sign-in at the address. False for what is no web address. */
  begin(
    view: PageView,
    url: string,
    options?: {
      readonly frame?: Frame | undefined;
      readonly kind?: JourneyKind;
      readonly callback?: ReturnLocation;
    },
  ): boolean;
  /** Without a frame, everything of the view. */
  end(view: PageView, frame?: Frame): void;
  protectsDocument(view: PageView, url: string, frame?: Frame): boolean;
  /** Names the document's journey, so that its starter can `finish` just that one. */
  token(view: PageView, frame?: Frame): string | undefined;
  finish(view: PageView, token: string | undefined): boolean;
  origins(view: PageView): readonly string[];
  /** The person may be using a sign-in field: looks, and says whether the document is protected from now on. */
  credentialInteraction(view: PageView, frame?: Frame): Promise<boolean>;
  /** Hears whenever a journey of a view begins, ends or reaches another origin. */
  onChange(listener: (view: PageView) => void): () => void;
}

/** What blocking tells and asks. */
export interface JourneyRequests {
  /** Follows a document's request. A promise means: wait until the withheld cookies are back. */
  prepare(request: OutgoingRequest): Promise<void> | undefined;
  protectsRequest(request: RequestInfo): boolean;
  protectsCookie(partition: Partition, cookie: Cookie): boolean;
  /** Keeps withheld `Set-Cookie` values for a sign-in that may yet begin in the document. */
  deferHeaders(response: RequestInfo, setCookies: readonly string[]): void;
  deferStoredCookie(partition: Partition, cookie: Cookie): void;
}

export interface AuthenticationSessions extends SignInJourneys, JourneyRequests {
  /** Follows a new view until it is gone. */
  observe(view: PageView): void;
}

export function createAuthenticationSessions(
  cookiesOf: (partition: string) => Partition['cookies'],
): AuthenticationSessions {
  const journeys = new Map<PageView, Map<string, Journey>>();
  const held = new Map<PageView, Map<string, HeldDocument>>();
  const listeners = new Set<(view: PageView) => void>();

  const journeyOf = (view: PageView, frame?: Frame) => journeys.get(view)?.get(keyOf(frame));
  const heldOf = (view: PageView, frame?: Frame) => held.get(view)?.get(keyOf(frame));

  function changed(view: PageView): void {
    for (const listener of [...listeners]) {
      try {
        listener(view);
      } catch (error) {
        console.error('[Orvanta] A listener to sign-ins failed:', error);
      }
    }
  }

  const begin: SignInJourneys['begin'] = (view, address, options = {}) => {
    const url = webUrl(address);
    const { frame = view.mainFrame, kind = 'explicit' } = options;
    if (!url || view.state.closed) return false;
    const asked = oauthRequest(address);
    const journey: Journey = {
      kind,
      token: randomUUID(),
      origins: new Set([url.origin]),
      callback: options.callback ?? asked?.callback,
      expectedState: asked?.state,
      frame,
      currentOrigin: url.origin,
    };
    const waiting = heldOf(view, frame);
    forget(held, view, keyOf(frame));
    put(journeys, view, keyOf(frame), journey);
    if (kind === 'credentials' && waiting && webUrl(waiting.url)?.origin === url.origin)
      journey.ready = waiting.cookies.restore(
        cookiesOf(view.partition),
        () => new URL(journey.currentOrigin).hostname,
        () => journeyOf(view, frame) === journey,
      );
    changed(view);
    return true;
  };

  function endJourney(view: PageView, frame: Frame): void {
    if (forget(journeys, view, keyOf(frame))) changed(view);
  }

  function end(view: PageView, frame?: Frame): void {
    if (frame) forget(held, view, keyOf(frame));
    else held.delete(view);
    if (frame) endJourney(view, frame);
    else if (journeys.delete(view)) changed(view);
  }

  function prepare(request: OutgoingRequest): Promise<void> | undefined {
    const { view, id, url: address } = request;
    const frame = documentFrameOf(request);
    const url = webUrl(address);
    if (!view || !frame || !url) return view && journeyOf(view, request.frame)?.ready;
    const asked = oauthRequest(address);
    const current = journeyOf(view, frame);
    const isAnswered =
      current?.currentOrigin === asked?.origin &&
      current?.expectedState === asked?.state &&
      JSON.stringify(current?.callback) === JSON.stringify(asked?.callback);
    if (asked && !isAnswered) begin(view, address, { frame, kind: 'oauth' });

    const journey = journeyOf(view, frame);
    if (!journey) {
      hold(view, frame, id, address);
      return undefined;
    }
    const { origin } = url;
    // Another address of the same request is where a redirect led.
    const belongs = journey.requestId === id || isReturnLocation(journey.callback, address);
    if (!belongs && !journey.origins.has(origin)) {
      endJourney(view, frame);
      hold(view, frame, id, address);
      return undefined;
    }
    const isNew = !journey.origins.has(origin);
    journey.origins.add(origin);
    journey.currentOrigin = origin;
    journey.requestId = id;
    journey.frame = frame;
    journey.returned ||= isCallbackReached(journey.callback, journey.expectedState, address);
    if (isNew) changed(view);
    return journey.ready;
  }

  function hold(view: PageView, frame: Frame, requestId: number, url: string): void {
    const before = heldOf(view, frame);
    if (before?.requestId === requestId) before.url = url;
    else put(held, view, keyOf(frame), { requestId, url, cookies: createHeldCookies() });
    let count = [...held.values()].reduce((sum, documents) => sum + documents.size, 0);
    for (const [oldest, documents] of held) {
      for (const key of documents.keys()) {
        if (count-- <= MAX_PENDING_DOCUMENTS) return;
        forget(held, oldest, key);
      }
    }
  }

  async function documentLoaded(view: PageView, frame: Frame): Promise<void> {
    const journey = journeyOf(view, frame);
    if (!journey) return;
    const { requestId, callback, expectedState, kind } = journey;
    if (journey.returned || isCallbackReached(callback, expectedState, frame.url))
      return endJourney(view, frame);
    if (kind !== 'credentials') return;
    // Without a limit: nobody asks a second time, and many pages are busy right after a sign-in.
    const isSigningIn = await frame.call(credentialControlsPresentScript, []).catch(() => true);
    if (!isSigningIn && journeyOf(view, frame) === journey && journey.requestId === requestId)
      endJourney(view, frame);
  }

  function protectsDocument(view: PageView, address: string, frame?: Frame): boolean {
    const journey = journeyOf(view, frame);
    const origin = webUrl(address)?.origin;
    return isLive(view, journey) && origin !== undefined && journey.origins.has(origin);
  }

  async function credentialInteraction(view: PageView, frame: Frame = view.mainFrame): Promise<boolean> {
    const { url } = frame;
    const document = heldOf(view, frame)?.requestId;
    if (protectsDocument(view, url, frame)) return true;
    if (!webUrl(url)) return false;
    const isCredential = await frame
      .call(credentialControlScript, [], { timeoutMs: SCRIPT_LIMIT_MS })
      .catch(() => false);
    const isSameDocument =
      !view.state.closed && frame.url === url && heldOf(view, frame)?.requestId === document;
    // Another key may have begun the journey meanwhile, which took the held document.
    if (protectsDocument(view, frame.url, frame)) return frame.url === url;
    return isCredential && isSameDocument && begin(view, url, { frame, kind: 'credentials' });
  }

  function observe(view: PageView): void {
    view.on('closed', () => end(view));
    view.on('crashed', () => end(view));
    view.on('loaded', ({ frame }) => void documentLoaded(view, frame));
    view.on('committed', ({ frame, url }) => {
      const journey = journeyOf(view, frame);
      if (journey && !journey.origins.has(webUrl(url)?.origin ?? '')) endJourney(view, frame);
    });
  }

  return Object.freeze({
    begin,
    end,
    prepare,
    protectsDocument,
    protectsRequest: ({ view, url, type, frame }) =>
      view !== undefined && protectsDocument(view, url, type === 'main-frame' ? undefined : frame),
    protectsCookie: (partition, cookie) =>
      [...journeys].some(
        ([view, documents]) =>
          view.partition === partition.name &&
          [...documents.values()].some(
            (journey) =>
              isLive(view, journey) &&
              [...journey.origins].some((origin) =>
                isWithinDomain(new URL(origin).hostname, cookieHost(cookie)),
              ),
          ),
      ),
    deferHeaders(response, setCookies) {
      const frame = documentFrameOf(response);
      const document = response.view && frame && heldOf(response.view, frame);
      if (document?.requestId === response.id) document.cookies.takeHeaders(response.url, setCookies);
    },
    deferStoredCookie(partition, cookie) {
      for (const [view, documents] of held) {
        if (view.partition !== partition.name) continue;
        for (const { url, cookies } of documents.values())
          if (isHeldFor(cookie, url)) cookies.takeStored(url, cookie);
      }
    },
    token: (view, frame) => journeyOf(view, frame)?.token,
    finish(view, token) {
      const found = [...(journeys.get(view)?.values() ?? [])].find((journey) => journey.token === token);
      if (found) endJourney(view, found.frame);
      return found !== undefined;
    },
    origins: (view) => [
      ...new Set([...(journeys.get(view)?.values() ?? [])].flatMap(({ origins }) => [...origins])),
    ],
    credentialInteraction,
    observe,
    onChange(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  } satisfies AuthenticationSessions);
}

/** The key of a frame. Frames are told apart by the engine, and the top one of a view may be replaced. */
function keyOf(frame: Frame | undefined): string {
  return frame?.parent ? frame.id : 'main';
}

function documentFrameOf({ type, view, frame }: RequestInfo): Frame | undefined {
  if (type === 'main-frame') return view?.mainFrame;
  return type === 'sub-frame' ? frame : undefined;
}

function isLive(view: PageView, journey: Journey | undefined): journey is Journey {
  return journey !== undefined && !view.state.closed && !journey.frame.detached;
}

function put<Value>(all: Map<PageView, Map<string, Value>>, view: PageView, key: string, value: Value): void {
  const own = all.get(view) ?? new Map<string, Value>();
  own.delete(key);
  all.set(view, own.set(key, value));
}

function forget<Value>(all: Map<PageView, Map<string, Value>>, view: PageView, key: string): boolean {
  const own = all.get(view);
  const wasThere = own?.delete(key) ?? false;
  if (own?.size === 0) all.delete(view);
  return wasThere;
}
