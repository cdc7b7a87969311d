// The list of connected apps, and what can be done with one of them.
import { isOneOf, membersOf } from '#shared/checks.ts';
import { createEpoch } from '#shared/epoch.ts';
import type { ConnectedAppRecord } from '#shared/providers/connected-apps.ts';
import type { ShownConnection } from '../../../contracts/integrations/connecting.ts';
import { type ConnectionNews, sendPageEvent } from '../../../page/utilities/page-events.ts';
import { createObservableStore } from '../../core/observable-store.ts';
import { feature } from '../../core/registry.ts';
import { askPerson } from '../../settings/contract.ts';
import { announceConnection, withUserCode } from '../connection-events.ts';
import { broadcastConnectionsChanged } from '../connections-changed.ts';
import { reveal } from './page-state.ts';

export interface ListedApp extends Omit<ConnectedAppRecord, 'connectionState'> {
  readonly connectionState?: ShownConnection['state'];
  readonly userCode?: string;
}

interface ConnectedAppsState {
  /** Null until a load has succeeded. */
  readonly records: readonly ListedApp[] | null;
  /** The record that the user picked, by app. */
  readonly chosen: Readonly<Record<string, string>>;
  readonly isLoading: boolean;
  readonly message: string;
  readonly busy: { readonly id: string; readonly label: string } | null;
  /** The record under which the manual form is open. */
  readonly setupId: string | null;
  readonly error: { readonly id: string; readonly message: string; readonly authRequired?: boolean } | null;
}

export type ConnectedAppsStore = ReturnType<typeof createConnectedAppsStore>;

export function createConnectedAppsStore() {
  const store = createObservableStore<ConnectedAppsState>({
    records: null,
    chosen: {},
    isLoading: true,
    message: '',
    busy: null,
    setupId: null,
    error: null,
  });
  const { json } = window.OrvanApi;
  const loads = createEpoch();
  const isBusy = () => store.snapshot().busy !== null;

  /** Shows the list as it is now. What failed for an app is over once that was connected or disconnected elsewhere. */
  function list(records: readonly ListedApp[] | null): void {
    const { error, records: before } = store.snapshot();
    const statusIn = (apps: typeof records) => apps?.find(({ id }) => id === error?.id)?.status;
    store.patch({ records, error: statusIn(records) === statusIn(before) ? error : null });
  }

  function change(changed: (record: ListedApp) => ListedApp): void {
    list(store.snapshot().records?.map(changed) ?? null);
  }

  async function load(): Promise<void> {
    if (isBusy()) return;
    const isLatest = loads.begin();
    store.patch({ isLoading: true });
    const reply = await json('/api/connected-apps').catch(() => null);
    if (!isLatest()) return;
    if (!reply)
      return void store.patch({
        isLoading: false,
        message: 'Could not load connected apps. Try refreshing.',
      });
    // The list knows nothing of a code that is being typed.
    const codeOf = (id: string) => store.snapshot().records?.find((record) => record.id === id)?.userCode;
    const records = reply.connections.map((record) => ({ ...record, userCode: codeOf(record.id) }));
    store.patch({ isLoading: false, message: '' });
    list(records);
  }

  function hear({ serverId, connection }: ConnectionNews): void {
    const isMeant = ({ type, connectionId }: ListedApp) =>
      connectionId === serverId && isOneOf(type, ['mcp', 'provider']);
    const record = store.snapshot().records?.find(isMeant);
    if (!record) return;
    change((each) => (isMeant(each) ? inState(each, connection) : each));
    // A sign-in that was refused in its tab must not end without a word here.
    const hasFailed =
      record.connectionState === 'awaiting_login' && isOneOf(connection.state, ['error', 'needs_login']);
    if (hasFailed)
      store.patch({
        message: '',
        error: { id: record.id, message: connection.error || notConnected(record) },
      });
  }

  /**
   * Does something to an app, one operation at a time. A load that was under way would undo what it shows.
   */
  async function work(record: ListedApp, label: string, operation: () => Promise<void>): Promise<void> {
    if (isBusy()) return;
    loads.begin();
    store.patch({ busy: { id: record.id, label }, isLoading: false, error: null });
    await operation().finally(() => store.patch({ busy: null }));
  }

  function fail({ id }: ListedApp, message: string, authRequired = false): void {
    store.patch({ error: { id, message, authRequired } });
  }

  async function disconnect(record: ListedApp): Promise<void> {
    const { id, name, accountLabel, origin, connectionId: serverId } = record;
    const isConfirmed = await askPerson({
      title: `Disconnect ${name}?`,
      detail: `Ask will lose access to ${accountLabel || name} through this connection. You can reconnect it anytime.`,
      cancelLabel: 'Cancel',
      confirmLabel: `Disconnect ${name}`,
    });
    if (!isConfirmed) return;
    await work(record, 'Disconnecting…', async () => {
      const reply = await json('/api/connected-apps', { method: 'DELETE', body: { id } }).catch(() => null);
      if (!reply) return fail(record, `Could not disconnect ${name}. Try again.`);
      change((each) =>
        each.id === id ? inState({ ...each, ...reply.connection }, { state: 'available' }) : each,
      );
      tell(`${name} disconnected`);
      if (reply.mcp) announceConnection({ origin: origin ?? '', serverId }, reply.mcp);
      broadcastConnectionsChanged();
    });
  }

  /** Removes an app that is off: nothing is lost but its place in the list. */
  async function remove(record: ListedApp): Promise<void> {
    const { id, name } = record;
    await work(record, 'Removing…', async () => {
      const body = { id, forget: true };
      const reply = await json('/api/connected-apps', { method: 'DELETE', body }).catch(() => null);
      if (!reply) return fail(record, `Could not remove ${name}. Try again.`);
      store.patch({ records: store.snapshot().records?.filter((each) => each.id !== id) ?? null });
      tell(`${name} removed`);
      broadcastConnectionsChanged();
    });
  }

  function tell(message: string): void {
    store.patch({ message });
    feature('toast').show(message);
  }

  async function reconnect(record: ListedApp): Promise<void> {
    const how = record.reconnect;
    if (how.kind === 'mcp') return work(record, 'Connecting…', () => reconnectServer(record));
    if (how.kind === 'api' || how.target === 'tools') return void store.patch({ setupId: record.id });
    if (how.target === 'wordpress') return sendPageEvent('connection-setup', record);
    if (reveal(how.target === 'workspace' ? 'google-workspace-oauth-row' : 'jira-api-form')) return;
    fail(record, 'This connection setup is currently unavailable. Review its settings and try again.');
  }

  async function reconnectServer(record: ListedApp): Promise<void> {
    const { id, name, connectionState } = record;
    let how: ConnectedAppRecord['reconnect'];
    try {
      how = (await json('/api/connected-apps/reconnect', { method: 'POST', body: { id } })).connection
        .reconnect;
    } catch (failure) {
      return membersOf(membersOf(failure).payload).authRequired === true
        ? fail(record, 'Restore your Orvanta account access to connect this app.', true)
        : fail(
            record,
            `Could not load ${name} connection settings. Check account access in Preferences, then retry.`,
          );
    }
    if (how.kind !== 'mcp') return fail(record, notConnected(record));
    const resumed = connectionState === 'awaiting_login' ? 'continue-authorization' : 'start';
    const status = await feature('mcpConnectionFlow')
      .connect({ ...how, label: name, reconnected: true }, how.endpoint ? 'connect-direct' : resumed)
      .catch(() => null);
    const hasBegun = status?.state === 'connected' || status?.state === 'awaiting_login';
    if (!hasBegun || status.error) return fail(record, status?.error || notConnected(record));
    change((each) => (each.id === id ? inState(each, status) : each));
    if (status.state === 'connected') tell(`${name} connected`);
    else store.patch({ message: `Finish authorizing ${name} in the opened tab.` });
    broadcastConnectionsChanged();
  }

  return Object.freeze({
    ...store,
    load,
    hear,
    remove,
    /** Does what the button of an app's row says. */
    act: (record: ListedApp) => (record.status === 'disconnected' ? reconnect(record) : disconnect(record)),
  });
}

function notConnected({ name }: ListedApp): string {
  return `Could not connect ${name}. Try again.`;
}

function inState(record: ListedApp, connection: ShownConnection): ListedApp {
  const { state, userCode } = withUserCode(connection, record);
  return {
    ...record,
    connectionState: state,
    userCode,
    status: state === 'connected' ? 'connected' : 'disconnected',
  };
}

/** One entry for each app: the record to show, and the accounts among which the user may pick. */
export function groupConnectedAppAccounts(
  records: readonly ListedApp[],
  chosen: Readonly<Record<string, string>>,
) {
  return [...Map.groupBy(records, ({ appId, id }) => appId || id)].flatMap(([id, group]) => {
    const active = group.filter(({ status }) => status !== 'disconnected');
    const pending = group.filter(({ connectionState }) =>
      isOneOf(connectionState, ['awaiting_login', 'connecting']),
    );
    const live = active.length > 0 ? active : pending;
    const candidates = live.length > 0 ? live : group;
    const connection =
      live.find((record) => record.id === chosen[id]) ??
      candidates.find(({ preferredReconnect }) => preferredReconnect) ??
      candidates[0];
    return connection ? { id, connection, accounts: active.length > 1 ? active : [connection] } : [];
  });
}
