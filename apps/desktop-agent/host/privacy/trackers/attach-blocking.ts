import type { Cookie, Off, Partition, RequestFilter } from '#shell/types/index.ts';
import type { CookieDecisions } from '../cookies/cookie-controls.ts';
import { hostOf } from '../insight/tracker-counts.ts';
import { createEmbeds } from './embeds.ts';
import { createRequestBlocking, type RequestBlockingParts } from './request-blocking.ts';
import { createStoredCookieJudge, type StoredCookieParts } from './stored-cookies.ts';

export interface CookieBlocking {
  /** The settings may have changed. */
  follow(): void;
  /** The engine doesn't tell of a cookie that a page wrote once more, so those of a loaded page are looked at. */
  pageLoaded(url: string): void;
  detach(): void;
}

const DOCUMENTS: RequestFilter = { types: ['main-frame', 'sub-frame'] };

/**
 * Puts the blocking of trackers and their cookies on a partition. Its requests are held up only while the person wants
 * it; otherwise documents are followed for sign-ins, as they wait anyway, and trackers only counted.
 */
export function attachCookieBlocking(
  partition: Partition,
  parts: Omit<RequestBlockingParts & StoredCookieParts, 'embeds' | 'controls'> & {
    readonly controls: Omit<CookieDecisions, 'onChange'>;
  },
): CookieBlocking {
  const { controls, journeys, trackers } = parts;
  const { requests, cookies } = partition;
  let attached: { readonly blocking: boolean; readonly offs: readonly Off[] } | undefined;
  let judge: ReturnType<typeof createStoredCookieJudge> | undefined;

  function follow(): void {
    const blocking = controls.blocksCookies();
    if (attached?.blocking === blocking) return;
    const before = attached;
    attached = { blocking, offs: blocking ? block() : watch() };
    for (const off of before?.offs ?? []) off();
  }

  function watch(): readonly Off[] {
    judge = undefined;
    return [
      requests.beforeSend((request) => journeys.prepare(request)?.then(() => undefined), DOCUMENTS),
      requests.sent((request) => void trackers.observeRequest(request)),
    ];
  }

  function block(): readonly Off[] {
    const embeds = createEmbeds();
    const hooks = createRequestBlocking({ ...parts, embeds });
    judge = createStoredCookieJudge(partition, { ...parts, embeds });
    return [
      requests.beforeSend(hooks.beforeSend),
      requests.headersReceived(hooks.headersReceived, { types: ['main-frame'] }),
      requests.cookiesReceived(hooks.cookiesReceived),
      requests.completed(hooks.completed, DOCUMENTS),
      requests.failed(hooks.failed, DOCUMENTS),
      cookies.on('changed', judge),
    ];
  }

  function pageLoaded(url: string): void {
    if (!judge || !hostOf(url)) return;
    const judgeAll = (stored: readonly Cookie[]) => {
      for (const cookie of stored) judge?.({ cookie, removed: false });
    };
    cookies.get({ url }).then(judgeAll, () => {});
  }

  follow();
  return Object.freeze({
    follow,
    pageLoaded,
    detach() {
      for (const off of attached?.offs ?? []) off();
    },
  });
}
