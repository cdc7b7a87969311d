// The runtime owns a connection and its sign-in. This starts one, shows its page, and watches until it has settled.
import type { SiteMcpConnectionStatus as Status } from '#shared/providers/site-access.ts';
import type {
  AuthorizationCoordinator,
  AuthorizationSources,
  ConnectAction,
  ConnectContext,
  ConversationOwner,
  McpConnectionFlowFeature,
} from '../../contracts/integrations/connecting.ts';
import { sendPageEvent } from '../../page/utilities/page-events.ts';
import { announceConnection, keyOf } from './connection-events.ts';

const POLL_MS = 2000;
const RETRY_MS = 5000;
const REMEMBERED_PAGES = 128;

interface Attempt {
  readonly context: ConnectContext;
  readonly owner: ConversationOwner | null;
  readonly abort: AbortController;
  /** What pages reported up to here belongs to earlier attempts. */
  readonly openRevision: number;
  /** In any other phase than "waiting" a request of its own is under way. */
  phase: 'starting' | 'waiting' | 'polling' | 'failing';
  connectionAttemptId?: string | null;
  pageId?: string;
  timer?: ReturnType<typeof setTimeout>;
}

export function createMcpConnectionFlow(): McpConnectionFlowFeature {
  let coordinator: AuthorizationCoordinator | undefined;
  return Object.freeze({
    configureAuthorization(sources) {
      coordinator?.dispose();
      coordinator = createAuthorizationCoordinator(sources);
    },
    connect: async (context, action) => coordinator?.connect(context, action) ?? null,
    pending: (key) => coordinator?.pending(key) === true,
    cancel: (key) => coordinator?.cancel(key),
    refresh: () => coordinator?.refresh(),
    observePage: (pageId, navigation) => coordinator?.observePage(pageId, navigation),
    dispose() {
      coordinator?.dispose();
      coordinator = undefined;
    },
  } satisfies McpConnectionFlowFeature);
}

function createAuthorizationCoordinator(sources: AuthorizationSources): AuthorizationCoordinator {
  const attempts = new Map<string, Attempt>();
  /** The tab that showed a server's sign-in, for the next try. */
  const signInPages = new Map<string, { readonly pageId: string; readonly url: string }>();
  /** When the last load of a page failed, for each page for which it did. */
  const failedAt = new Map<string, number>();
  let revision = 0;

  const isOver = ({ abort }: Attempt) => abort.signal.aborted;

  function send(attempt: Attempt, action: Parameters<AuthorizationSources['request']>[0]): Promise<Status> {
    const { origin, serverId, endpoint } = attempt.context;
    const body = { origin, serverId, attemptId: attempt.connectionAttemptId };
    return sources.request(
      action,
      action === 'connect-direct' ? { ...body, endpoint } : body,
      attempt.abort.signal,
    );
  }

  function end(attempt: Attempt | undefined): void {
    if (!attempt || isOver(attempt)) return;
    clearTimeout(attempt.timer);
    attempt.abort.abort();
    attempts.delete(keyOf(attempt.context));
  }

  async function connect(context: ConnectContext, action: ConnectAction): Promise<Status | null> {
    end(attempts.get(keyOf(context)));
    const attempt: Attempt = {
      context,
      owner: sources.capture(context, crypto.randomUUID()),
      abort: new AbortController(),
      openRevision: revision,
      phase: 'starting',
    };
    attempts.set(keyOf(context), attempt);
    try {
      const reply = await send(attempt, action);
      if (isOver(attempt)) return null;
      const shown = await showSignIn(attempt, reply, action);
      if (isOver(attempt)) return null;
      attempt.connectionAttemptId = reply.attemptId;
      apply(attempt, shown);
      return reportFailedPage(attempt) ? null : shown;
    } catch (failure) {
      if (isOver(attempt)) return null;
      end(attempt);
      throw failure;
    }
  }

  async function showSignIn(attempt: Attempt, reply: Status, action: ConnectAction): Promise<Status> {
    const { authorizationUrl: url, authorizationMode: mode, userCode, attemptId } = reply;
    if (!url || !attemptId) return reply;
    const key = keyOf(attempt.context);
    const earlier = signInPages.get(key);
    const isStale = earlier?.url !== url || action === 'restart-authorization';
    const { label } = attempt.context;
    const page = { url, label, mode, userCode, pageId: earlier?.pageId, isStale };
    const opened = await sources.openAuthorization(page);
    if (!opened)
      return { ...reply, error: 'Could not open authorization. Select Continue authorization to retry.' };
    attempt.pageId = opened.pageId;
    if (opened.pageId && !isOver(attempt)) signInPages.set(key, { pageId: opened.pageId, url });
    return reply;
  }

  function apply(attempt: Attempt, status: Status): void {
    if (isOver(attempt)) return;
    const { context, owner } = attempt;
    const isPending = status.state === 'awaiting_login' || status.state === 'connecting';
    // The reply of another attempt is none of this one's business.
    const isOwn = Boolean(status.attemptId) && status.attemptId === attempt.connectionAttemptId;
    if (isOwn && isPending) wait(attempt, POLL_MS);
    else end(attempt);
    if (!isOwn) return;
    announceConnection(context, status);
    if (status.state !== 'connected') return;
    signInPages.delete(keyOf(context));
    if (owner?.complete(successMessage(context))) sendPageEvent('mcp-connected');
  }

  function wait(attempt: Attempt, delay: number): void {
    if (isOver(attempt)) return;
    attempt.phase = 'waiting';
    clearTimeout(attempt.timer);
    attempt.timer = setTimeout(() => reportFailedPage(attempt) || poll(attempt), delay);
  }

  async function poll(attempt: Attempt): Promise<void> {
    if (attempt.phase !== 'waiting') return;
    clearTimeout(attempt.timer);
    attempt.phase = 'polling';
    const status = await send(attempt, 'status').catch(() => null);
    if (attempt.phase !== 'polling') return;
    if (status) apply(attempt, status);
    else wait(attempt, RETRY_MS);
  }

  /** Tells the runtime that the sign-in page did not load. False when there is nothing to tell. */
  function reportFailedPage(attempt: Attempt): boolean {
    const { phase, pageId = '', openRevision } = attempt;
    const hasFailed = (failedAt.get(pageId) ?? 0) > openRevision;
    if (!hasFailed || isOver(attempt) || phase === 'starting' || phase === 'failing') return false;
    attempt.phase = 'failing';
    clearTimeout(attempt.timer);
    send(attempt, 'authorization-failed').then(
      (status) => {
        // If the runtime goes on waiting, so does the attempt, and this failure has been told.
        failedAt.delete(pageId);
        apply(attempt, status);
      },
      () => wait(attempt, RETRY_MS),
    );
    return true;
  }

  return {
    connect,
    pending: (key) => attempts.has(keyOf(key)),
    cancel(key) {
      signInPages.delete(keyOf(key));
      end(attempts.get(keyOf(key)));
    },
    refresh() {
      for (const attempt of attempts.values()) void poll(attempt);
    },
    observePage(pageId, navigation) {
      failedAt.delete(pageId);
      if (navigation.phase === 'loading' || (navigation.phase === 'document' && navigation.httpStatus < 400))
        return;
      failedAt.set(pageId, ++revision);
      for (const oldest of failedAt.keys()) if (failedAt.size > REMEMBERED_PAGES) failedAt.delete(oldest);
      for (const attempt of attempts.values()) reportFailedPage(attempt);
    },
    dispose() {
      for (const attempt of attempts.values()) end(attempt);
    },
  };
}

function successMessage({ label, reconnected }: ConnectContext): string {
  const name = label.replace(/\s+MCP$/i, '').trim() || 'The app';
  const news =
    reconnected === false
      ? 'connected to Ask. You can continue your request here.'
      : 'reconnected to Ask. You can retry your request here.';
  return `${name} access is ${news} The website may still require a separate sign-in.`;
}
