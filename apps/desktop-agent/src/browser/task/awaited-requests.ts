import type { Page, Route } from 'playwright-core';

import { readBrowserContext } from '../safety/bounded-read.ts';
import { noteHeldBack } from '../session/held-back.ts';
import type { HeldRequest } from './request-content.ts';

const AWAKE = { timeoutMs: 2000, fallback: false, signal: null };

/** Refuses a request. Any other kind of failure would put an error page in place of the user's. */
export const refuse = (route: Route): Promise<void> => route.abort('aborted');

/** The held requests that the page waits for until somebody has decided. It takes anything else for a failure. */
export function createAwaitedRequests(page: Page, onRefused: (habit: string) => void) {
  const awaited = new Map<HeldRequest, Route>();

  /** Tells the page that nothing comes of what it waits for. */
  async function refuseAll(requests: Iterable<HeldRequest> = awaited.keys()): Promise<void> {
    const ended = [...requests];
    for (const { habit } of ended) onRefused(habit);
    await Promise.all(take(ended).map((route) => refuse(route).catch(() => {})));
  }

  function take(requests: Iterable<HeldRequest>): Route[] {
    return [...requests].flatMap((one) => {
      const route = awaited.get(one);
      awaited.delete(one);
      return route ?? [];
    });
  }

  return {
    async keep(one: HeldRequest, route: Route): Promise<void> {
      awaited.set(one, route);
      noteHeldBack(route.request());
      // Some scripts keep the whole page waiting with them.
      const isAwake = await readBrowserContext(() => page.evaluate(() => true).catch(() => true), AWAKE);
      if (!isAwake) await refuseAll([one]);
    },
    refuseAll,
    take,
    has: (one: HeldRequest) => awaited.has(one),
    /** Whether the page still waits for one. Some do so for a few seconds only. */
    isWaitedFor: (one: HeldRequest) => awaited.get(one)?.request().failure() === null,
    habits: () => new Set([...awaited.keys()].map(({ habit }) => habit)),
  };
}
