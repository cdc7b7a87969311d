// The row above a conversation beside Gmail, Calendar or Drive: whether the agent may read that app, and a way to let it.
import { render } from 'preact';
import type { GoogleSiteContext } from '#shared/integrations/google.ts';
import { parseSecureUrl } from '#shared/web/web-url.ts';
import type { WorkspaceAskFeature } from '../../../contracts/providers/workspace-ask.ts';
import { onPageEvent } from '../../../page/utilities/page-events.ts';
import { Button } from '../../core/controls/button.tsx';
import { broadcastConnectionsChanged } from '../../integrations/contract.ts';
import { openAuthorizationTab } from './google-requests.ts';
import './google.css';

interface Access {
  readonly context: GoogleSiteContext | null;
  /** `starting` until Google's tab is open, then `waiting` for the user there. */
  readonly phase: 'idle' | 'starting' | 'waiting';
  readonly message: string;
}

const NONE: Access = { context: null, phase: 'idle', message: '' };
const POLL_MS = 2000;
const WAITING = 'Finish granting read access in Google.';

export function createWorkspaceAsk(): WorkspaceAskFeature {
  // The panel may move into another document, where it would not be found again.
  const [inPanel, inTask] = ['browser-assistant', 'task-chat'].map((place) =>
    document.getElementById(`${place}-workspace-root`),
  );
  let access = NONE;
  let origin = '';
  let isInTask = false;
  /** The number of the newest request. Only the answer to that counts. */
  let requests = 0;
  let poll: ReturnType<typeof setTimeout> | undefined;

  function show(change: Partial<Access> = {}): void {
    access = { ...access, ...change };
    for (const place of [inPanel, inTask]) {
      if (!place) continue;
      const isUsed = access.context !== null && place === (isInTask ? inTask : inPanel);
      place.hidden = !isUsed;
      render(isUsed && <WorkspaceAccessRow {...access} onConnect={connect} />, place);
    }
  }

  function supersede(): () => boolean {
    const mine = ++requests;
    clearTimeout(poll);
    return () => mine === requests;
  }

  async function refresh(): Promise<void> {
    if (!origin || access.phase === 'starting') return;
    const isCurrent = supersede();
    const path =
      `/api/connections/google-workspace/site-context?origin=${encodeURIComponent(origin)}` as const;
    const answer = await window.OrvanApi.json(path).catch(() => null);
    if (!isCurrent()) return;
    if (!answer) return show({ phase: 'idle', message: 'Could not check access. Try again.' });
    const { context } = answer;
    const wasWaiting = access.phase === 'waiting';
    if (!wasWaiting || !context || context.connected) {
      show({ ...NONE, context });
      if (wasWaiting && context) broadcastConnectionsChanged();
    } else if (context.authorizationStatus === 'authorizing') {
      poll = setTimeout(refresh, POLL_MS);
    } else show({ context, phase: 'idle', message: 'Read access wasn’t granted. You can connect again.' });
  }

  async function connect(): Promise<void> {
    if (!access.context || access.phase !== 'idle') return;
    const body = { permissions: access.context.permissions };
    const isCurrent = supersede();
    show({ phase: 'starting', message: '' });
    const started = await window.OrvanApi.json('/api/connections/google-workspace/start', {
      method: 'POST',
      body,
    }).catch(() => null);
    const isOpen = isCurrent() && started && (await openAuthorizationTab(started.authorizationUrl));
    if (!isCurrent()) return;
    if (!isOpen) return show({ phase: 'idle', message: 'Could not open Google sign-in. Try again.' });
    show({ phase: 'waiting', message: WAITING });
    await refresh();
  }

  const listening = new AbortController();
  const { signal } = listening;
  window.addEventListener('focus', refresh, { signal });
  onPageEvent('connections-changed', refresh, { signal });
  document.addEventListener('visibilitychange', () => !document.hidden && refresh(), { signal });

  function update(url: string, isPrivate = false): void {
    const next = (!isPrivate && parseSecureUrl(url)?.origin) || '';
    if (next === origin) return;
    origin = next;
    supersede();
    show(NONE);
    void refresh();
  }

  return Object.freeze({
    update,
    project(onTaskChat) {
      if (isInTask === onTaskChat) return;
      isInTask = onTaskChat;
      show();
    },
    dispose() {
      listening.abort();
      update('');
    },
  } satisfies WorkspaceAskFeature);
}

function WorkspaceAccessRow({
  context,
  phase,
  message,
  onConnect,
}: Access & { readonly onConnect: () => void }) {
  if (!context) return null;
  const { label, connected } = context;
  const isBusy = phase !== 'idle';
  const state = connected ? 'connected' : isBusy ? 'connecting' : 'available';
  return (
    <section className="workspace-access" aria-label={`${label} access`} data-connection-state={state}>
      <strong>{label}</strong>
      <small role="status" title={message || undefined}>
        {message || (connected ? 'Read access connected' : 'Read access needed')}
      </small>
      {!connected && (
        <Button
          type="button"
          size="compact"
          aria-label={`Connect ${label}`}
          disabled={isBusy}
          onClick={onConnect}
        >
          {isBusy ? 'Sign in…' : 'Connect'}
        </Button>
      )}
    </section>
  );
}
