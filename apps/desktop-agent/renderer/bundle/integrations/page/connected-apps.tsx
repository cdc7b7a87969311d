import { useEffect, useState } from 'preact/hooks';
import { parseSecureUrl } from '#shared/web/web-url.ts';
import { onPageEvent } from '../../../page/utilities/page-events.ts';
import { Button } from '../../core/controls/button.tsx';
import { Select } from '../../core/controls/select.tsx';
import { useObservableStore } from '../../core/observable-store.ts';
import { SavedAppIcon } from '../../home/contract.ts';
import { VerificationCode } from '../form-parts.tsx';
import { ManualConnectionForm } from '../manual-form.tsx';
import { openConnectionAgent } from '../open-connection-agent.ts';
import {
  type ConnectedAppsStore,
  createConnectedAppsStore,
  groupConnectedAppAccounts,
} from './connected-apps-store.ts';
import { pageState } from './page-state.ts';

type App = ReturnType<typeof groupConnectedAppAccounts>[number];

export function ConnectedAppsSection() {
  const [apps] = useState(createConnectedAppsStore);
  const { records, chosen, isLoading, message, busy } = useObservableStore(apps);
  useEffect(() => onPageEvent('mcp-connection-state', apps.hear), []);
  useEffect(() => {
    void apps.load();
    return onPageEvent('connections-changed', apps.load);
  }, []);
  // A task reconnects an app by itself, while this page is behind its tab.
  useEffect(() => {
    const look = () => void (document.hidden || apps.load());
    document.addEventListener('visibilitychange', look);
    return () => document.removeEventListener('visibilitychange', look);
  }, []);

  function connect({ currentTarget: button }: { readonly currentTarget: HTMLElement }): void {
    // Whoever types before the agent's tab is there must not press it again with every blank.
    button.blur();
    openConnectionAgent();
  }

  const whenQuiet = records?.length === 0 ? 'No app connections saved' : '';
  return (
    <section className="connection-category" aria-label="Connected apps">
      <header>
        <div>
          <h2>Connected apps</h2>
          <small>Apps connected to Ask. Signing in to a website is separate.</small>
        </div>
        <div className="connection-buttons">
          <Button type="button" size="compact" disabled={isLoading || busy !== null} onClick={apps.load}>
            {isLoading ? 'Refreshing…' : 'Refresh connected apps'}
          </Button>
          <Button type="button" size="compact" variant="primary" onClick={connect}>
            Connect an app
          </Button>
        </div>
      </header>
      <p role="status">{isLoading && !records ? 'Loading connected apps…' : message || whenQuiet}</p>
      <ul className="connected-apps" aria-busy={isLoading}>
        {groupConnectedAppAccounts(records ?? [], chosen).map((app) => (
          <AppRow key={app.id} app={app} apps={apps} />
        ))}
      </ul>
    </section>
  );
}

function AppRow({ app, apps }: { readonly app: App; readonly apps: ConnectedAppsStore }) {
  const { busy, error, setupId, chosen } = useObservableStore(apps);
  const { connection: record, accounts } = app;
  const { id, name, accountLabel, status, connectionState, userCode, reconnect } = record;
  const title = [name, accountLabel].filter(Boolean).join(' · ');
  const isOff = status === 'disconnected';
  const isWaiting = isOff && connectionState === 'awaiting_login';
  const verb = isOff ? 'Connect' : 'Disconnect';
  const origin = parseSecureUrl(record.origin)?.origin;
  const closeSetup = () => apps.patch({ setupId: null });

  /**
   * Does what the button says, and gives it the keyboard back: it is disabled meanwhile, which takes that
   * from it.
   */
  async function act({ currentTarget: button }: { readonly currentTarget: HTMLElement }): Promise<void> {
    await apps.act(record);
    requestAnimationFrame(() => document.activeElement === document.body && button.focus());
  }

  return (
    <li className="ui-card connected-app" aria-label={title} data-status={status}>
      <div className="connection-line">
        <SavedAppIcon title={name} iconUrl={origin ? `${origin}/favicon.ico` : ''} fallbackIconUrl="" />
        <div className="connection-name">
          <h3>{name}</h3>
          {accounts.length === 1 && accountLabel && <small>{accountLabel}</small>}
          {isOff && <small role="status">{(error?.id !== id && record.problem) || 'Disconnected'}</small>}
        </div>
        {accounts.length > 1 && (
          <Select
            aria-label={`${name} account`}
            value={id}
            disabled={busy !== null}
            onChange={(event) => apps.patch({ chosen: { ...chosen, [app.id]: event.currentTarget.value } })}
          >
            {accounts.map((account, index) => (
              <option key={account.id} value={account.id}>
                {account.accountLabel || `Connection ${index + 1}`}
              </option>
            ))}
          </Select>
        )}
        <Button
          type="button"
          size="compact"
          aria-label={`${verb} ${title}`}
          disabled={busy !== null || connectionState === 'connecting'}
          onClick={act}
        >
          {busy?.id === id ? busy.label : isWaiting ? 'Continue authorization' : verb}
        </Button>
        {isOff && (
          <Button
            type="button"
            size="compact"
            aria-label={`Remove ${title}`}
            disabled={busy !== null}
            onClick={() => apps.remove(record)}
          >
            Remove
          </Button>
        )}
      </div>
      {isWaiting && userCode && <VerificationCode code={userCode} />}
      {error?.id === id && (
        <div role="alert" className="connection-line">
          <p className="connection-name connection-error">{error.message}</p>
          {error.authRequired && (
            <Button
              type="button"
              size="compact"
              onClick={() => pageState.snapshot().host?.restoreAccountAccess()}
            >
              Restore account access
            </Button>
          )}
          <Button type="button" size="compact" onClick={() => apps.act(record)}>
            Retry
          </Button>
        </div>
      )}
      {setupId === id && (
        <ManualConnectionForm
          {...(reconnect.kind === 'api'
            ? { method: 'api', origin: reconnect.origin, initialConnection: reconnect }
            : { method: 'mcp', origin: '' })}
          onClose={closeSetup}
          onSaved={closeSetup}
        />
      )}
    </li>
  );
}
