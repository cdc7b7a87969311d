import type { ElementHandle, Frame, Page } from 'playwright-core';

import { PROTECTED_INPUTS } from '#shared/browser/sensitive-fields.ts';
import { withHelper } from '#shared/browser/with-helper.ts';
import { codedError } from '#shared/coded-error.ts';
import { parseWebUrl } from '#shared/web/web-url.ts';
import { raceRequestCancellation, throwIfRequestCancelled } from '../../execution/request-cancellation.ts';
import { canBeSeen, isStillEmpty, showsSecrets } from './frames.in-page.ts';

/** How long a check of a page may take, for callers that need an answer. */
export const BROWSER_PROTECTION_INSPECTION_TIMEOUT_MS = 8000;

const WAITING_NOTICE_MS = 5000;
const PARALLEL_FRAMES = 4;

export interface SafetyCheckOptions {
  /** Called once when the check takes long. */
  readonly onWaiting?: () => void;
  readonly timeoutMs?: number;
  /** The caller never touches passwords, so a sign-in box beside what the page is for need not stop it. */
  readonly mayShowSignIn?: boolean;
}

/**
 * The page safety check: fails when a rendered frame shows a password, one-time-code or payment-card field. A frame
 * that does not answer is never taken as safe: the check waits for it, up to the bound if it has one.
 */
export async function assertBrowserPageUnprotected(
  page: Page,
  signal?: AbortSignal | null,
  { onWaiting, timeoutMs = Number.POSITIVE_INFINITY, mayShowSignIn = false }: SafetyCheckOptions = {},
): Promise<void> {
  if (page.isClosed() || !parseWebUrl(page.url())) throw new Error('Browser task page is unavailable.');
  const check = new AbortController();
  const ended = signal ? AbortSignal.any([signal, check.signal]) : check.signal;
  const onClose = () => check.abort(pageClosed());
  const timers = [setTimeout(() => onWaiting?.(), Math.min(WAITING_NOTICE_MS, timeoutMs))];
  if (Number.isFinite(timeoutMs)) timers.push(setTimeout(() => check.abort(checkPending()), timeoutMs));
  page.on('close', onClose);
  try {
    await inspectAllFrames(page, ended, (frame) => showsProtectedField(frame, mayShowSignIn));
    ended.throwIfAborted();
  } catch (error) {
    throwIfRequestCancelled(signal ?? null);
    if (page.isClosed()) throw pageClosed();
    throw check.signal.aborted ? check.signal.reason : error;
  } finally {
    for (const timer of timers) clearTimeout(timer);
    check.abort();
    page.off('close', onClose);
  }
}

/** Goes on until no frame is left that is new, has navigated or has come into view since it was looked at. */
async function inspectAllFrames(
  page: Page,
  ended: AbortSignal,
  isProtected: (frame: Frame) => Promise<boolean>,
): Promise<void> {
  const revisions = new Map<Frame, number>();
  const inspected = new Set<Frame>();
  const hidden = new Set<Frame>();
  const waits = new Set<{ readonly frame: Frame; readonly end: (answer: false) => void }>();

  function onNavigated(frame: Frame): void {
    revisions.set(frame, (revisions.get(frame) ?? 0) + 1);
    inspected.delete(frame);
  }

  function onDetached(frame: Frame): void {
    for (const wait of waits) if (wait.frame === frame) wait.end(false);
  }

  /** Asks a frame something. For one that is gone the answer is no, however the question ended. */
  async function ask(frame: Frame, question: (frame: Frame) => Promise<boolean>): Promise<boolean> {
    const { promise: detached, resolve: end } = Promise.withResolvers<false>();
    const wait = { frame, end };
    waits.add(wait);
    try {
      return await raceRequestCancellation(
        ended,
        () => !frame.isDetached() && Promise.race([question(frame), detached]),
      );
    } catch (error) {
      if (ended.aborted || !frame.isDetached()) throw error;
      return false;
    } finally {
      waits.delete(wait);
    }
  }

  async function inspect(frame: Frame): Promise<void> {
    const revision = revisions.get(frame);
    if (!(await ask(frame, isFrameRendered))) hidden.add(frame);
    else if (await ask(frame, isProtected)) {
      const message = 'Complete the protected sign-in or payment fields yourself, then retry.';
      throw codedError('browser_protected_page', message);
    }
    if (revisions.get(frame) === revision) inspected.add(frame);
  }

  async function lookAgain(frame: Frame): Promise<void> {
    if (!(await ask(frame, isFrameRendered))) return;
    hidden.delete(frame);
    inspected.delete(frame);
  }

  const remaining = () => page.frames().filter((frame) => !frame.isDetached() && !inspected.has(frame));
  page.on('framenavigated', onNavigated).on('framedetached', onDetached);
  try {
    for (let frames = remaining(); frames.length; frames = remaining()) {
      await aFewAtOnce(frames, inspect);
      await aFewAtOnce(hidden, lookAgain);
    }
  } finally {
    page.off('framenavigated', onNavigated).off('framedetached', onDetached);
  }
}

async function aFewAtOnce(frames: Iterable<Frame>, work: (frame: Frame) => Promise<void>): Promise<void> {
  const queue = [...frames].values();
  async function worker() {
    for (const frame of queue) await work(frame);
  }
  await Promise.all(Array.from({ length: PARALLEL_FRAMES }, worker));
}

async function showsProtectedField(frame: Frame, mayShowSignIn: boolean): Promise<boolean> {
  if (!frame.url() && (await askOwner(frame, (owner) => owner.evaluate(isStillEmpty)))) return false;
  const fields = frame.locator(PROTECTED_INPUTS).filter({ visible: true });
  // To count them takes one round trip, and few pages have any.
  if ((await fields.count()) === 0) return false;
  return fields.evaluateAll(withHelper(canBeSeen, showsSecrets), mayShowSignIn);
}

/** Whether a frame can be seen: every frame element that it lies in is visible. */
export async function isFrameRendered(frame: Frame): Promise<boolean> {
  const parent = frame.parentFrame();
  if (!parent) return !frame.isDetached();
  // The element may be replaced while its page navigates.
  const isOwnerVisible = () => askOwner(frame, (owner) => owner.isVisible());
  const visible = await isOwnerVisible()
    .catch(isOwnerVisible)
    .catch((cause) => {
      throw checkPending(cause);
    });
  return visible && isFrameRendered(parent);
}

/** Asks the element that holds the frame. */
async function askOwner(
  frame: Frame,
  question: (owner: ElementHandle) => Promise<boolean>,
): Promise<boolean> {
  if (frame.isDetached()) return false;
  const owner = await frame.frameElement();
  try {
    return await question(owner);
  } finally {
    owner.dispose().catch(() => {});
  }
}

function checkPending(cause?: unknown): Error {
  const message =
    'The page safety check is still waiting for an embedded page. No further browser action was taken.';
  return codedError('browser_protection_check_pending', message, { cause });
}

const pageClosed = () => codedError('browser_page_closed', 'Browser page closed during inspection.');
