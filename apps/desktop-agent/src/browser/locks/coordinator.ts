import type { Page } from 'playwright-core';

import { codedError } from '#shared/coded-error.ts';
import { createKeyedLock, type KeyedLock } from '../../execution/keyed-lock.ts';
import { browserLockCancellationError } from '../../execution/lock-cancellation.ts';
import { getRequestCancellationSignal } from '../../execution/request-cancellation.ts';
import { runtimeContextOf } from '../native/attached-pages.ts';
import {
  createSharedExclusiveGate,
  type Release,
  type SharedExclusiveGate,
} from './shared-exclusive-gate.ts';

/** The document that a page shows at one moment. */
export interface BrowserPageIdentity {
  readonly pageId: string;
  /** Rises with every navigation of the main frame, and when the page closes. */
  readonly navigationEpoch: number;
  readonly url: string;
  readonly closed: boolean;
}

export interface PageTurn {
  readonly page: Page;
  readonly identity: BrowserPageIdentity;
}

interface Waiting {
  /** Ends the wait for the page, never the work on it. */
  readonly signal?: AbortSignal | null;
}

/**
 * Gives everything that reads or touches a page its turn: one at a time on a page, side by side on different pages.
 * The locks are not re-entrant. An operation that asks for its own page or context waits for itself.
 */
export interface BrowserOperationCoordinator {
  identity(page: Page): BrowserPageIdentity;
  acquire(page: Page, waiting?: Waiting): Promise<Release>;
  run<Result>(page: Page, operation: (turn: PageTurn) => Promise<Result>, waiting?: Waiting): Promise<Result>;
  /** For opening and closing pages: runs while no page of the browser context is worked on. */
  runExclusive<Result>(context: object, operation: () => Promise<Result>, waiting?: Waiting): Promise<Result>;
  /** Repeats a read until the page showed the same document before and after it. */
  capture<Result>(
    page: Page,
    read: (turn: PageTurn & { readonly attempt: number }) => Promise<Result>,
    options?: Waiting & { readonly maxAttempts?: number; readonly onStable?: (turn: PageTurn) => unknown },
  ): Promise<Result>;
}

interface PageState {
  readonly pageId: string;
  readonly lock: KeyedLock;
  navigationEpoch: number;
}

export function createBrowserOperationCoordinator(): BrowserOperationCoordinator {
  const pages = new WeakMap<Page, PageState>();
  const gates = new WeakMap<object, SharedExclusiveGate>();
  let pageCount = 0;

  function stateOf(page: Page): PageState {
    if (!page) throw new TypeError('A browser page is required.');
    const known = pages.get(page);
    if (known) return known;
    const state = { pageId: `page-${++pageCount}`, lock: createKeyedLock(), navigationEpoch: 0 };
    pages.set(page, state);
    page.on('framenavigated', (frame) => {
      if (frame === page.mainFrame()) state.navigationEpoch++;
    });
    page.on('close', () => state.navigationEpoch++);
    return state;
  }

  function gateOf(context: object): SharedExclusiveGate {
    if (!context) throw new TypeError('A browser context is required.');
    const gate = gates.get(context) ?? createSharedExclusiveGate();
    gates.set(context, gate);
    return gate;
  }

  function identity(page: Page): BrowserPageIdentity {
    const { pageId, navigationEpoch } = stateOf(page);
    return Object.freeze({ pageId, navigationEpoch, url: page.url(), closed: page.isClosed() });
  }

  async function acquire(page: Page, { signal = getRequestCancellationSignal() }: Waiting = {}) {
    const { lock } = stateOf(page);
    const closing = new AbortController();
    const onClose = () => closing.abort();
    page.on('close', onClose);
    if (page.isClosed()) onClose();
    const waiting = signal ? AbortSignal.any([signal, closing.signal]) : closing.signal;

    const held: Release[] = [];
    const release = () => {
      for (const end of held.splice(0).reverse()) end();
    };
    try {
      held.push(await gateOf(runtimeContextOf(page)).acquireShared(waiting));
      held.push(await lock.acquire('operations', waiting));
      if (page.isClosed()) throw pageClosed('The browser page was closed before the operation started.');
      return release;
    } catch (error) {
      release();
      if (!closing.signal.aborted) throw error;
      throw pageClosed('The browser page closed before the queued operation started.');
    } finally {
      page.off('close', onClose);
    }
  }

  const run: BrowserOperationCoordinator['run'] = async (page, operation, waiting) =>
    holding(await acquire(page, waiting), () => operation({ page, identity: identity(page) }));

  const runExclusive: BrowserOperationCoordinator['runExclusive'] = async (context, operation, waiting) =>
    holding(await gateOf(context).acquireExclusive(waiting?.signal), operation);

  const capture: BrowserOperationCoordinator['capture'] = async (page, read, options = {}) => {
    const { signal = getRequestCancellationSignal(), maxAttempts = 2, onStable } = options;
    const attempts = Math.max(1, maxAttempts || 1);
    async function readUntilStable() {
      for (let attempt = 1; attempt <= attempts; attempt++) {
        const before = identity(page);
        const value = await read({ page, identity: before, attempt });
        if (signal?.aborted) throw browserLockCancellationError(signal);
        const after = identity(page);
        if (!isSameDocument(before, after)) continue;
        await onStable?.({ page, identity: after });
        return value;
      }
      const message = 'The browser page changed while its evidence was being captured.';
      throw codedError('PAGE_CHANGED_DURING_CAPTURE', message);
    }
    return run(page, readUntilStable, { signal });
  };

  return Object.freeze({ identity, acquire, run, runExclusive, capture });
}

export function isSameDocument(one: BrowserPageIdentity, other: BrowserPageIdentity): boolean {
  return (
    !one.closed &&
    !other.closed &&
    one.pageId === other.pageId &&
    one.navigationEpoch === other.navigationEpoch &&
    one.url === other.url
  );
}

/** Works on the page or, without one, on a new page. That is made before its lock is taken, never inside it. */
export async function runTargetedBrowserOperation<Result>(options: {
  readonly page: Page | null;
  readonly createPage: () => Promise<Page>;
  readonly withProfileLock: <Made>(work: () => Promise<Made>) => Promise<Made>;
  readonly withPageLock: <Made>(page: Page, work: () => Promise<Made>) => Promise<Made>;
  readonly operation: (page: Page) => Promise<Result>;
}): Promise<Result> {
  const target = options.page ?? (await options.withProfileLock(options.createPage));
  if (!target || target.isClosed()) throw pageClosed('The browser task page is unavailable.');
  return options.withPageLock(target, () => options.operation(target));
}

export interface BrowserPageLease {
  /** Lets go of the page it holds, then waits for this one. Resolves to the page now held. */
  moveTo(page: Page | null | undefined): Promise<Page | null>;
  release(): void;
}

/** Holds the lock of one page at a time, for work that moves from page to page. */
export function createBrowserPageLease(acquire?: (page: Page) => Promise<Release>): BrowserPageLease {
  let held: { readonly page: Page; readonly release: Release | undefined } | null = null;

  function release(): void {
    const former = held;
    held = null;
    former?.release?.();
  }

  async function moveTo(page: Page | null | undefined): Promise<Page | null> {
    if (!page || page === held?.page) return held?.page ?? null;
    release();
    held = { page, release: await acquire?.(page) };
    return page;
  }

  return Object.freeze({ moveTo, release });
}

async function holding<Result>(release: Release, work: () => Promise<Result>): Promise<Result> {
  try {
    return await work();
  } finally {
    release();
  }
}

const pageClosed = (message: string) => codedError('BROWSER_PAGE_CLOSED', message);
