import type { ThreadServerState } from '#shared/turns/result.ts';
import type { BodyOf } from '../runtime/body-readers.ts';
import type { RuntimeServices } from '../runtime/services.ts';
import { clearEvidenceCache } from '../storage/evidence-cache.ts';
import { validateThreadId } from './thread/thread-id.ts';

const PAGE_WAIT_MS = 15_000;

/** Forgets what a conversation left behind, so that its next turn begins anew. Its history stays. */
export async function resetSession(
  request: BodyOf<'POST /api/reset-session'>,
  services: RuntimeServices,
): Promise<ThreadServerState> {
  const threadId = validateThreadId(request.threadId);
  const privateSession = request.privateSession === true;
  const closesBrowser = privateSession && request.closePrivateBrowser !== false;
  if (closesBrowser) await whilePagesRest(services, () => resetPrivateThread(threadId, services));
  else if (privateSession) await forget(threadId, services.privateThreadStates, services);
  else await resetThread(threadId, services);
  return { threadId, privateSession, hasPendingTask: false, hasEvidenceCache: false };
}

async function resetThread(threadId: string, services: RuntimeServices): Promise<void> {
  await forget(threadId, services.threadStates, services);
  await clearEvidenceCache(services.rootDir, threadId).catch(() => {});
  await services.chatDocuments.clearChatAttachments(threadId);
}

async function resetPrivateThread(threadId: string, services: RuntimeServices): Promise<void> {
  await forget(threadId, services.privateThreadStates, services);
  await services.browser.resetPrivateRuntime();
}

function forget(
  threadId: string,
  threads: RuntimeServices['threadStates'],
  { proposals }: Pick<RuntimeServices, 'proposals'>,
): Promise<void> {
  threads.reset(threadId);
  return proposals.resetThread(threadId);
}

/** Does something while no task is at work in the browser: closing that must not meet one. */
async function whilePagesRest(
  { browser, browserAutomation }: Pick<RuntimeServices, 'browser' | 'browserAutomation'>,
  work: () => Promise<void>,
): Promise<void> {
  const runtime = await browser.currentPrivateRuntime();
  if (!runtime) return work();
  const { browserPageOperations } = browserAutomation;
  return browserPageOperations.runExclusive(runtime.context, work, {
    signal: AbortSignal.timeout(PAGE_WAIT_MS),
  });
}
