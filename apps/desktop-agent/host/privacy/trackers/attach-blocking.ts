import type { Off, Partition, RequestFilter } from '#shell/types/index.ts';
import type { CookieDecisions } from '../cookies/cookie-controls.ts';
import { createEmbeds } from './embeds.ts';
import { createRequestBlocking, type RequestBlockingParts } from './request-blocking.ts';
import { createStoredCookieJudge, type StoredCookieParts } from './stored-cookies.ts';

const DOCUMENTS: RequestFilter = { types: ['main-frame', 'sub-frame'] };

/**
 * Puts the blocking of trackers and their cookies on a partition. Its requests are held up only while the person wants
 * it; otherwise documents are followed for sign-ins, as they wait anyway, and trackers only counted.
 */
export function attachCookieBlocking(
  partition: Partition,
  parts: Omit<RequestBlockingParts & StoredCookieParts, 'embeds' | 'controls'> & {
    readonly controls: CookieDecisions;
  },
): { readonly follow: () => void } {
  const { controls, journeys, trackers } = parts;
  const { requests, cookies } = partition;
  let attached: { readonly blocking: boolean; readonly offs: readonly Off[] } | undefined;

  function follow(): void {
    const blocking = controls.blocksCookies();
    if (attached?.blocking === blocking) return;
    const before = attached;
    attached = { blocking, offs: blocking ? block() : watch() };
    for (const off of before?.offs ?? []) off();
  }

  function watch(): readonly Off[] {
    return [
      requests.beforeSend((request) => journeys.prepare(request)?.then(() => undefined), DOCUMENTS),
      requests.sent((request) => void trackers.observeRequest(request)),
    ];
  }

  function block(): readonly Off[] {
    const embeds = createEmbeds();
    const hooks = createRequestBlocking({ ...parts, embeds });
    return [
      requests.beforeSend(hooks.beforeSend),
      requests.headersReceived(hooks.headersReceived, { types: ['main-frame'] }),
      requests.cookiesReceived(hooks.cookiesReceived),
      requests.completed(hooks.completed, DOCUMENTS),
      requests.failed(hooks.failed, DOCUMENTS),
      cookies.on('changed', createStoredCookieJudge(partition, { ...parts, embeds })),
    ];
  }

  follow();
  controls.onChange(follow);
  return { follow };
}
