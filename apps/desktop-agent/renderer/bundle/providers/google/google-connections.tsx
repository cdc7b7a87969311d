// The Google category of the Connections page.
import type { ComponentChildren } from 'preact';
import { useEffect, useMemo, useRef } from 'preact/hooks';
import { BRAND_NAME } from '#shared/brand-config.ts';
import type { GooglePermission, GoogleStatus } from '#shared/integrations/google.ts';
import { onPageEvent } from '../../../page/utilities/page-events.ts';
import { Button } from '../../core/controls/button.tsx';
import { classNames } from '../../core/controls/class-names.ts';
import { useObservableStore } from '../../core/observable-store.ts';
import { type CloudConnection, createGoogleCloudConnection } from './cloud-connection.ts';
import { GOOGLE_DISCLOSURE } from './disclosure.ts';
import {
  chosenPermissions,
  createGoogleWorkspaceConnection,
  type GoogleConnectionState,
  type WorkspaceConnection,
} from './workspace-connection.ts';
import './google.css';

const PICKER: Readonly<Record<string, readonly (readonly [GooglePermission, label: string])[]>> = {
  Gmail: [
    ['gmail_read', 'Read messages and threads'],
    ['gmail_drafts', 'Create drafts and send mail'],
    ['gmail', 'Send mail only'],
    ['gmail_manage', 'Organize messages and labels'],
  ],
  Calendar: [
    ['calendar_read', 'Read calendars and events'],
    ['calendar', 'Create and update events'],
  ],
  Drive: [
    ['drive', 'Find and read files'],
    ['drive_manage', 'Create, edit, move, share, and delete files'],
    ['sheets', 'Read spreadsheets'],
  ],
};

const CLOUD_HELP = [
  ['Billing export setup', 'https://cloud.google.com/billing/docs/how-to/export-data-bigquery-setup'],
  ['Read-only deny policy', 'https://cloud.google.com/bigquery/docs/use-bigquery-mcp'],
  ['Revoke Google access', 'https://myaccount.google.com/permissions'],
];

/**
 * Google's card on the Connections page. It loads its own state. Its children are the page's other cards of Google's.
 */
export function GoogleConnections({ children }: { readonly children?: ComponentChildren }) {
  const workspace = useMemo(() => createGoogleWorkspaceConnection(window.OrvanApi.request), []);
  const cloud = useMemo(() => createGoogleCloudConnection(window.OrvanApi.request), []);
  const state = useObservableStore(workspace.state);
  useEffect(() => {
    const listening = new AbortController();
    const { signal } = listening;
    onPageEvent('connections-changed', workspace.load, { signal });
    onPageEvent('beta-features-changed', workspace.load, { signal });
    void workspace.load();
    void cloud.load();
    return () => {
      listening.abort();
      workspace.dispose();
    };
  }, []);

  // Here before it is known: it must not push the page down later.
  const isOffered = state.status?.mode !== 'disabled';
  return (
    <section
      id="google-connections-category"
      className="google-connections"
      aria-label="Google"
      hidden={!isOffered}
    >
      <header>
        <h2>Google</h2>
        <small id="google-connections-count">{isOffered ? '1 app' : '0 apps'}</small>
      </header>
      <WorkspaceRow connection={workspace} state={state} />
      <CloudRow connection={cloud} />
      {children}
    </section>
  );
}

function WorkspaceRow({
  connection,
  state,
}: {
  readonly connection: WorkspaceConnection;
  readonly state: GoogleConnectionState;
}) {
  const { status, requested, checking } = state;
  const said = useRef<HTMLElement>(null);
  // The buttons stand far below it.
  useEffect(() => {
    if (state.message) said.current?.scrollIntoView({ block: 'nearest' });
  }, [state.message]);
  const usesBrowser = status === null || usesGooglePages(status);
  const isBusy = checking || requested !== null;
  const chosen = chosenPermissions(state);
  const mayStart = status?.configured === true && !isBusy;
  const isConnected = status?.connected && appsOf(status) !== '' && !isBusy && !state.message;
  const connect = status?.connected
    ? 'Update access'
    : status?.hasGrant
      ? 'Reconnect in browser'
      : 'Continue in browser';

  return (
    <article id="google-workspace-oauth-row" className="ui-card google-connection">
      <header>
        <h3>Google Workspace</h3>
        <small
          ref={said}
          id="google-workspace-oauth-status"
          role="status"
          className={classNames(isConnected && 'is-connected')}
        >
          {state.message || statusLine(state)}
        </small>
      </header>
      <p>
        {usesBrowser
          ? 'Use Calendar, Drive, Sheets, and Gmail through your signed-in browser.'
          : `Select an app to review its permissions. You’ll confirm access with Google in an ${BRAND_NAME} tab.`}
      </p>
      {!usesBrowser && (
        <>
          {/* biome-ignore lint/a11y/useSemanticElements: its fields have their own sets. */}
          <div className="google-permissions" role="group" aria-label="Google permissions">
            {Object.entries(PICKER).map(([app, permissions]) => (
              <details key={app} name="google-permissions">
                <summary>{app}</summary>
                <fieldset>
                  <legend>Choose {app} access</legend>
                  {permissions.map(([permission, label]) => (
                    <label key={permission}>
                      <input
                        type="checkbox"
                        id={`google-workspace-${permission.replace('_', '-')}`}
                        checked={chosen.includes(permission)}
                        disabled={isBusy || status?.permissions[permission] === true}
                        onChange={({ currentTarget }) => connection.select(permission, currentTarget.checked)}
                      />
                      {label}
                    </label>
                  ))}
                </fieldset>
              </details>
            ))}
          </div>
          <p>{GOOGLE_DISCLOSURE.use}</p>
          <p>
            {GOOGLE_DISCLOSURE.limit} {outsideLink(GOOGLE_DISCLOSURE.link.label, GOOGLE_DISCLOSURE.link.href)}{' '}
            before continuing.
          </p>
          <p>You review changes before mail is sent, events are updated, or files are changed.</p>
          <p id="google-workspace-selection-hint" role="status" hidden={!mayStart || chosen.length > 0}>
            Open Gmail, Calendar, or Drive above and choose the access you need.
          </p>
          <footer>
            <Button
              type="button"
              variant="primary"
              aria-describedby="google-workspace-selection-hint"
              disabled={!mayStart || chosen.length === 0}
              onClick={connection.start}
            >
              {connect}
            </Button>
            <Button type="button" disabled={checking || !status?.hasGrant} onClick={connection.disconnect}>
              Disconnect
            </Button>
            <Button type="button" disabled={isBusy || !status?.hasGrant} onClick={connection.revoke}>
              Revoke Google access
            </Button>
            <Button type="button" variant="quiet" hidden={!requested} onClick={connection.cancel}>
              Cancel connection
            </Button>
          </footer>
        </>
      )}
    </article>
  );
}

function statusLine({ status, requested, checking }: GoogleConnectionState): string {
  if (requested) return `Finish Google sign-in in the ${BRAND_NAME} tab, then return here.`;
  if (checking || !status) return 'Checking Google access…';
  if (status.connected)
    return `${status.email || 'Google account'} · ${appsOf(status) || 'Choose access below'}`;
  if (status.hasGrant) return 'Reconnect Google to restore access.';
  return usesGooglePages(status) ? 'Uses your signed-in browser' : 'Choose permissions to connect';
}

/** Whether tasks and the sidebar work on Google's own pages, as they do where no grant can be asked for. */
function usesGooglePages({ mode, configured, hasGrant }: GoogleStatus): boolean {
  return mode === 'browser_fallback' || (!configured && !hasGrant);
}

function appsOf({ permissions }: GoogleStatus): string {
  const granted = Object.entries(permissions).flatMap(([permission, isGranted]) =>
    isGranted ? permission : [],
  );
  const apps = ['Calendar', 'Drive', 'Sheets', 'Gmail'];
  return new Intl.ListFormat('en').format(
    apps.filter((app) => granted.some((permission) => permission.startsWith(app.toLowerCase()))),
  );
}

/**
 * The row for Google Cloud, which the page does not offer yet: Google Cloud is connected from the task that
 * needs it.
 */
function CloudRow({ connection }: { readonly connection: CloudConnection }) {
  const { connected, configured, usesBrowser, checking, message, hint, ...draft } = useObservableStore(
    connection.state,
  );
  const standing = connected
    ? 'Ready · OAuth connected'
    : configured
      ? 'Needs setup · connect OAuth'
      : 'Build setup required';
  const field = (name: keyof typeof draft, label: string, placeholder: string) => (
    <input
      className="ui-field"
      aria-label={label}
      placeholder={placeholder}
      value={draft[name]}
      onInput={({ currentTarget }) => connection.state.patch({ [name]: currentTarget.value })}
    />
  );
  function submit(event: Event): void {
    event.preventDefault();
    void connection.checkAccess();
  }
  return (
    <article className="ui-card google-connection" hidden>
      <header>
        <h3>Google Cloud Billing</h3>
        <small id="google-cloud-connection-status" className={classNames(connected && 'is-connected')}>
          {checking ? 'Checking connection...' : message || standing}
        </small>
      </header>
      <p>Review billing data from BigQuery. Access is read-only.</p>
      <footer hidden={usesBrowser}>
        <Button type="button" disabled={checking || !configured} onClick={connection.start}>
          {connected ? 'Reconnect' : 'Connect'} Google Cloud
        </Button>
        <Button
          type="button"
          disabled={checking || !configured || !connected}
          onClick={connection.checkAccess}
        >
          Check access
        </Button>
        <Button type="button" disabled={checking || !connected} onClick={connection.disconnect}>
          Disconnect
        </Button>
      </footer>
      <details>
        <summary>Billing export setup</summary>
        <form onSubmit={submit}>
          {field('projectId', 'Google Cloud project id', 'Billing export project id')}
          {field('datasetId', 'BigQuery dataset id', 'Dataset id (optional)')}
          <Button type="submit">Check BigQuery access</Button>
          <p>
            Give the signed-in user MCP Tool User, BigQuery Job User, and BigQuery Data Viewer. Enable billing
            export and any deny policy manually in Google Cloud.
          </p>
          {CLOUD_HELP.map(([label = '', href = '']) => outsideLink(label, href))}
          <p aria-live="polite">{hint}</p>
        </form>
      </details>
    </article>
  );
}

const outsideLink = (label: string, href: string) => (
  <a key={href} href={href} target="_blank" rel="noreferrer">
    {label}
  </a>
);
