import { randomUUID } from 'node:crypto';
import type { CDPSession, Page } from 'playwright-core';

import { codedError } from '#shared/coded-error.ts';
import {
  getRequestCancellationSignal,
  raceRequestCancellation,
  throwIfRequestCancelled,
} from '../../execution/request-cancellation.ts';
import { readBrowserContext } from '../safety/bounded-read.ts';
import { type HostTransport, hostOf } from './attached-pages.ts';
import { nativeBrowserTargetId } from './page-targets.ts';

/** Keeps a tab rendering while it is held. The tab believes that it has the focus, whether or not it is on screen. */
export interface RenderLease {
  /** Has the host apply the lease again: the user may have shown and hidden the tab meanwhile. */
  refresh(): Promise<void>;
  release(): Promise<void>;
}

const ANSWER_TIMEOUT_MS = 10_000;
/**
 * How long to wait for a tab. The task ends without an answer, and a busy machine may take more than the
 * usual second.
 */
const TARGET_TIMEOUT_MS = 5_000;
const PREPARING = 'The browser rendering context is still preparing.';
const WITHOUT_HOST: RenderLease = Object.freeze({ async refresh() {}, async release() {} });

export async function acquireNativeBrowserRenderLease(
  page: Page,
  signal?: AbortSignal | null,
  { transport = hostOf(page) }: { readonly transport?: HostTransport | null } = {},
): Promise<RenderLease> {
  if (!transport?.present) return WITHOUT_HOST;
  throwIfRequestCancelled(signal);
  let targetId = await currentTarget(page);
  const giveBack = await takeLease(targetId, transport, signal);
  const focus = await pretendFocus(page);
  let released = false;

  const applyAgain = async () => {
    const giveSecondBack = await takeLease(targetId, transport, signal);
    giveSecondBack();
  };

  return Object.freeze({
    async refresh() {
      if (released) return;
      throwIfRequestCancelled(signal);
      // A tab seldom changes its target, so the host is asked while the page still tells.
      const applied = applyAgain();
      applied.catch(() => {});
      const current = await currentTarget(page, focus.session);
      if (current === targetId) return applied;
      targetId = current;
      await applyAgain();
    },
    async release() {
      if (released) return;
      released = true;
      focus.end();
      giveBack();
    },
  });
}

async function currentTarget(page: Page, session?: CDPSession): Promise<string> {
  const targetId = await nativeBrowserTargetId(page, {
    refresh: true,
    session,
    timeoutMs: TARGET_TIMEOUT_MS,
  });
  if (!targetId) throw codedError('browser_capture_pending', PREPARING);
  return targetId;
}

async function takeLease(
  targetId: string,
  host: HostTransport,
  signal?: AbortSignal | null,
): Promise<() => void> {
  const type = 'orvan-browser:render-lease';
  const requestId = randomUUID();
  let token: string | undefined;
  // The host hears messages in order, so this also ends a lease that it granted too late.
  const giveBack = () => host.send({ type, requestId, operation: 'release', ...(token && { token }) });
  try {
    const answer = await raceRequestCancellation(signal, () =>
      host.request(type, { operation: 'acquire', targetId }, ANSWER_TIMEOUT_MS, requestId).catch(() => null),
    );
    if (!answer) throw codedError('browser_capture_pending', PREPARING);
    if (answer.targetId !== targetId || !answer.token) {
      throw codedError('browser_capture_pending', 'The browser rendering context is unavailable.');
    }
    token = answer.token;
    throwIfRequestCancelled(signal);
    return giveBack;
  } catch (error) {
    giveBack();
    throw error;
  }
}

interface PretendedFocus {
  /** Open until the end. Missing where the page has not answered in time. */
  readonly session: CDPSession | undefined;
  end(): void;
}

/**
 * Has a page believe that it has the focus. One that lost it between two inputs would close the menu that the
 * first has opened.
 */
async function pretendFocus(page: Page): Promise<PretendedFocus> {
  const opening = page.context().newCDPSession(page);
  async function pretend(): Promise<CDPSession> {
    const session = await opening;
    await session.send('Emulation.setFocusEmulationEnabled', { enabled: true });
    return session;
  }
  // A page that shows a dialog answers only later.
  const session = await readBrowserContext(pretend, { signal: null }).catch(() => null);
  return {
    session: session ?? undefined,
    end: () => void opening.then((session) => session.detach()).catch(() => {}),
  };
}

/** Does something while a tab renders. A hidden one has no size, so nothing in it would count as visible. */
export async function whileRendering<Result>(
  page: Page,
  work: (page: Page) => Promise<Result>,
): Promise<Result> {
  const lease = await acquireNativeBrowserRenderLease(page, getRequestCancellationSignal());
  try {
    return await work(page);
  } finally {
    await lease.release();
  }
}
