import { randomUUID } from 'node:crypto';
import type { Page } from 'playwright-core';

import { codedError } from '#shared/coded-error.ts';
import {
  getRequestCancellationSignal,
  raceRequestCancellation,
  throwIfRequestCancelled,
} from '../../execution/request-cancellation.ts';
import { readBrowserContext } from '../safety/bounded-read.ts';
import { type HostTransport, hostOf } from './attached-pages.ts';
import { nativeBrowserTargetId } from './page-targets.ts';

/** While it is held, a tab keeps rendering and believes it has the focus, whether or not it is on screen. */
export interface RenderLease {
  /** Has the host apply the lease again: the user may have shown and hidden the tab meanwhile. */
  refresh(): Promise<void>;
  release(): Promise<void>;
}

const ANSWER_TIMEOUT_MS = 10_000;
const PREPARING = 'The browser rendering context is still preparing.';
const WITHOUT_HOST: RenderLease = Object.freeze({ async refresh() {}, async release() {} });

export async function acquireNativeBrowserRenderLease(
  page: Page,
  signal?: AbortSignal | null,
  { transport = hostOf(page) }: { readonly transport?: HostTransport | null } = {},
): Promise<RenderLease> {
  if (!transport?.present) return WITHOUT_HOST;
  const giveBack = await takeLease(page, transport, signal);
  const endFocus = await pretendFocus(page);
  let released = false;

  return Object.freeze({
    async refresh() {
      if (released) return;
      const giveSecondBack = await takeLease(page, transport, signal);
      giveSecondBack();
    },
    async release() {
      if (released) return;
      released = true;
      endFocus();
      giveBack();
    },
  });
}

async function takeLease(page: Page, host: HostTransport, signal?: AbortSignal | null): Promise<() => void> {
  throwIfRequestCancelled(signal);
  const targetId = await nativeBrowserTargetId(page, { refresh: true });
  if (!targetId) throw codedError('browser_capture_pending', PREPARING);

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

/** A page that lost the focus between two inputs would close the menu that the first has opened. */
async function pretendFocus(page: Page): Promise<() => void> {
  const opening = page.context().newCDPSession(page);
  const pretend = async () => (await opening).send('Emulation.setFocusEmulationEnabled', { enabled: true });
  // A page that shows a dialog answers only later.
  await readBrowserContext(pretend, { signal: null }).catch(() => {});
  return () => void opening.then((session) => session.detach()).catch(() => {});
}

/** A hidden tab has no size, so nothing in it would count as visible. */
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
