// One MCP server of the site. Whatever the row learns it announces, and it is drawn from what the panel then holds.
import { useEffect, useRef } from 'preact/hooks';
import { isOneOf } from '#shared/checks.ts';
import type { ToolSummary } from '#shared/providers/connection.ts';
import { labelWithoutAddress } from '#shared/providers/namesakes.ts';
import type {
  ConnectAction,
  ServerKey,
  ShownConnection,
} from '../../../contracts/integrations/connecting.ts';
import { onPageEvent } from '../../../page/utilities/page-events.ts';
import { Button } from '../../core/controls/button.tsx';
import { feature } from '../../core/registry.ts';
import { announceConnection } from '../connection-events.ts';
import { broadcastConnectionsChanged } from '../connections-changed.ts';
import { VerificationCode } from '../form-parts.tsx';

export interface ShownServer {
  readonly serverId: string;
  readonly name: string;
  readonly endpoint: string;
  readonly connection: ShownConnection;
}

interface ServerRowProps {
  readonly origin: string;
  readonly name: string;
  readonly server: ShownServer;
  /** Without its name, which stands above it already. */
  readonly compact?: boolean;
}

type State = ShownConnection['state'];

/** The states that may change without the user, each with the time after which it is checked again. */
const CHECK_AFTER_MS: Partial<Record<State, number>> = {
  awaiting_login: 2000,
  connecting: 2000,
  connected: 30_000,
};
const WATCHED: readonly State[] = ['connected', 'awaiting_login', 'connecting', 'needs_login'];

const ACTIONS: Partial<Record<State, string>> = {
  available: 'Connect',
  disconnected: 'Connect',
  awaiting_login: 'Continue authorization',
  needs_login: 'Authorize access',
  error: 'Try again',
};

export function ServerRow({ origin, name, server, compact }: ServerRowProps) {
  const { state, error, retryable, userCode } = server.connection;
  const { connect, disconnect } = useServerConnection(
    { origin, serverId: server.serverId },
    name,
    server.connection,
  );
  const action = retryable !== false && ACTIONS[state];
  const needsAccount = state === 'needs_login' || state === 'awaiting_login';
  return (
    <section
      className="connection-stack site-server"
      aria-label={`${name} MCP connection`}
      data-state={state}
    >
      <div className="connection-line">
        <div className="connection-name">
          {!compact && <strong>{name}</strong>}
          <small role="status">{error || statusText(state, name)}</small>
        </div>
        {action && (
          <Button type="button" size="compact" onClick={connect}>
            {compact && action === 'Connect' ? `Connect ${name}` : action}
          </Button>
        )}
      </div>
      {(needsAccount || isOneOf(state, ['connected', 'disconnecting', 'error'])) && (
        <details>
          <summary>Details</summary>
          <div className="connection-stack">
            <p>{state === 'connected' ? `${name} is available to Ask.` : `Manage ${name} access for Ask.`}</p>
            <small>Website sign-in is managed separately.</small>
            <Tools {...server.connection} />
            <Button
              type="button"
              size="compact"
              aria-label={`Disconnect ${name}`}
              disabled={state === 'disconnecting'}
              onClick={disconnect}
            >
              Disconnect
            </Button>
          </div>
        </details>
      )}
      {state === 'awaiting_login' && userCode ? (
        <VerificationCode code={userCode} />
      ) : (
        needsAccount && (
          <small>
            This gives Ask access to your account. The website may still ask you to sign in separately.
          </small>
        )
      )}
    </section>
  );
}

function statusText(state: State, name: string): string {
  const texts: Partial<Record<State, string>> = {
    connected: 'Connected',
    available: 'Not connected',
    disconnected: 'Not connected',
    awaiting_login: `Finish authorizing ${name} access in the other tab, then return here.`,
    needs_login: 'Account authorization required',
    disconnecting: 'Disconnecting…',
    error: 'Connection failed. Try again.',
  };
  return texts[state] ?? 'Connecting…';
}

function Tools({ state, tools = [], toolCount = tools.length }: ShownConnection) {
  const count = `${toolCount} ${toolCount === 1 ? 'tool' : 'tools'} available`;
  if (tools.length === 0) return state === 'connected' ? <small>{count}</small> : null;
  return (
    <details>
      <summary>{count}</summary>
      <ul aria-label="Available tools">
        {tools.map((tool) => (
          <li key={tool.name}>
            {tool.description ? (
              <details>
                <summary>{mcpToolLabel(tool)}</summary>
                <small>{tool.description}</small>
              </details>
            ) : (
              mcpToolLabel(tool)
            )}
          </li>
        ))}
      </ul>
    </details>
  );
}

function mcpToolLabel({ name, title }: ToolSummary): string {
  return title && title !== name ? title : name.replace(/[_-]+/g, ' ');
}

/** The name of a server as a word for the user. Registries name servers by domain or by package. */
export function serverDisplayName(given: string, domain: string): string {
  const bare = (text: string) => text.trim().replace(/^\.+|\.+$/g, '');
  const name = labelWithoutAddress(given.trim());
  const address = given.trim().slice(name.length);
  const isDomain = /^(?:[a-z\d-]+\.)+[a-z]{2,}$/i.test(bare(name));
  const isTechnical = !name || name.includes('/') || /^(?:com|io|org|net)\./i.test(name);
  // The first label of "mcp.acme.com" would leave nothing.
  const labels = bare(isDomain ? name : domain).split('.');
  const word = isDomain || isTechnical ? (labels.find((label) => !/^mcp$/i.test(label)) ?? '') : name;
  const plain = word
    .replace(/\bMCP\b(?: server)?(?: \(official\))?/gi, '')
    .replace(/[-_\s]+/g, ' ')
    .trim();
  return (plain.replace(/(?:^| )\S/g, (first) => first.toUpperCase()) || 'This site') + address;
}

function useServerConnection(key: ServerKey, label: string, connection: ShownConnection) {
  const { state, failureReason } = connection;
  const flow = feature('mcpConnectionFlow');
  const row = useRef({ isActing: false, isNew: true, wasConnected: state !== 'available' }).current;
  row.wasConnected ||= state === 'connected';
  const failure = (error: string): ShownConnection => ({ state: 'error', error });
  const post = (action: 'status' | 'disconnect', signal?: AbortSignal) =>
    window.OrvanApi.json(`/api/mcp/connections/${action}`, { method: 'POST', body: key, signal });

  // Runs anew for every status, so the reply to a check that was overtaken is dropped.
  useEffect(() => {
    const abort = new AbortController();
    let isChecking = false;
    async function check(): Promise<void> {
      if (isChecking || row.isActing || flow.pending(key)) return;
      isChecking = true;
      const status = await post('status', abort.signal).catch(() =>
        failure('Could not check the connection. Try again.'),
      );
      if (!abort.signal.aborted) announceConnection(key, status);
    }

    const isWatched = WATCHED.includes(state);
    const checkIfWatched = () => isWatched && !document.hidden && check();
    const delay = CHECK_AFTER_MS[state];
    const timer = delay && setInterval(check, delay);
    if (row.isNew && isWatched) void check();
    row.isNew = false;
    const { signal } = abort;
    window.addEventListener('focus', checkIfWatched, { signal });
    document.addEventListener('visibilitychange', checkIfWatched, { signal });
    const stopListening = onPageEvent('mcp-refresh', () => (isWatched || state === 'error') && check());
    return () => {
      abort.abort();
      clearInterval(timer);
      stopListening();
    };
  }, [connection]);

  async function act(
    meanwhile: State,
    error: string,
    work: () => Promise<ShownConnection | null>,
  ): Promise<void> {
    if (row.isActing) return;
    row.isActing = true;
    announceConnection(key, { state: meanwhile });
    const status = await work().catch(() => failure(error));
    row.isActing = false;
    if (status) announceConnection(key, status);
  }

  function connectAction(): ConnectAction {
    if (state === 'awaiting_login') return 'continue-authorization';
    const wasRefused = state === 'needs_login' || failureReason === 'authorization_failed';
    return wasRefused ? 'restart-authorization' : 'start';
  }

  return {
    connect: () =>
      act('connecting', 'The connection could not be checked.', () =>
        flow.connect({ ...key, label, reconnected: row.wasConnected }, connectAction()),
      ),
    disconnect: () =>
      act('disconnecting', 'Could not disconnect. Try again.', async () => {
        flow.cancel(key);
        const status = await post('disconnect');
        broadcastConnectionsChanged();
        return status;
      }),
  };
}
