import { useState } from 'preact/hooks';
import { labelsToldApart } from '#shared/providers/namesakes.ts';
import type { GenericApiConnection, SiteApi } from '#shared/providers/site-access.ts';
import { Button } from '../../core/controls/button.tsx';
import { classNames } from '../../core/controls/class-names.ts';
import { API_SAVED, SiteApiForm } from './api-form.tsx';
import { usePanelMemoryState } from './panel-memory.ts';
import { ServerRow, type ShownServer, serverDisplayName } from './server-row.tsx';

export type { ShownServer };

/** The ways into one site. */
export interface SiteOffers {
  readonly origin: string;
  readonly domain: string;
  readonly servers: readonly ShownServer[];
  readonly apis: readonly SiteApi[];
  readonly customApis: readonly GenericApiConnection[];
}

const METHODS = [
  ['app', 'App connection', 'MCP · Recommended'],
  ['api', 'API token', 'Manual setup'],
] as const;

export function SiteOffersPanel(offers: SiteOffers) {
  const { origin, domain, servers, apis, customApis } = offers;
  const isCombined = servers.length > 0 && servers.length + apis.length > 1;
  return (
    <>
      {isCombined && <CombinedCard {...offers} />}
      {!isCombined && servers.length + apis.length > 0 && (
        <ul aria-label="Connections for this site">
          {servers.map((server) => (
            <li key={server.serverId} className="connection-box">
              <ServerRow origin={origin} name={serverDisplayName(server.name, domain)} server={server} />
            </li>
          ))}
          {apis.map((api) => (
            <li key={api.id} className="connection-box">
              <SiteApiForm api={api} />
            </li>
          ))}
        </ul>
      )}
      {customApis.map(({ id, label }) => (
        <section key={id} className="connection-box connection-name" aria-label={`${label} API connection`}>
          <strong>{label} API</strong>
          <small>API access saved on this device</small>
        </section>
      ))}
    </>
  );
}

/** One line for a site that has several ways in. */
function CombinedCard({ origin, domain, servers, apis }: SiteOffers) {
  const [isExpanded, setExpanded] = usePanelMemoryState([origin, 'options', 'expanded'], false);
  const [chosen, setMethod] = usePanelMemoryState([origin, 'options', 'method'], 'app');
  const [isSaved, setSaved] = useState(false);
  const method = apis.length > 0 ? chosen : 'app';
  const isSeveral = servers.length > 1;
  const names = labelsToldApart(
    servers.map(({ name, endpoint }) => ({ label: serverDisplayName(name, domain), endpoint })),
  );
  const [title = ''] = isSeveral ? ['Site connections'] : names;

  const states = [
    ...servers.map(({ connection }) => connection.state),
    ...apis.map((api) => api.credentialStatus),
  ];
  const any = (...wanted: typeof states) => states.some((state) => wanted.includes(state));
  const hasAccess = any('connected', 'configured');
  const needsAttention = any('error', 'needs_login', 'reconnect_required');
  const status = [
    any('connected') && 'Connected to Ask',
    any('configured') && 'API credentials saved on this device',
    any('awaiting_login') && 'Finish authorizing in the other tab',
    any('connecting', 'disconnecting') && 'Updating connection…',
    needsAttention && 'Connection needs attention',
    isSeveral && `${servers.length} app connections available`,
    'Connect for account access',
  ].find(Boolean);
  const action = [
    isExpanded && 'Hide setup',
    (isSeveral || hasAccess) && 'Manage',
    any('awaiting_login') && 'Continue',
    needsAttention && 'Review',
    'Connect',
  ].find(Boolean);

  function toggle(): void {
    setSaved(false);
    if (!isExpanded && any('configured') && !any('connected')) setMethod('api');
    setExpanded(!isExpanded);
  }

  function showSaved(): void {
    setExpanded(false);
    setSaved(true);
  }

  return (
    <section className="connection-box" aria-label={`${title} connections`}>
      <div className="connection-line">
        <div className="connection-name">
          <strong>{title}</strong>
          <small className={classNames(hasAccess && 'is-connected')}>{status}</small>
        </div>
        <Button
          type="button"
          size="compact"
          aria-expanded={isExpanded}
          aria-label={
            isSeveral ? (isExpanded ? 'Hide setup for connections' : 'Manage connections') : undefined
          }
          onClick={toggle}
        >
          {action}
        </Button>
      </div>
      {isSaved && <p role="status">{API_SAVED}</p>}
      {/* Hidden rows go on checking their servers. */}
      <div className="connection-stack" hidden={!isExpanded}>
        {apis.length > 0 && (
          <div className="connection-buttons" role="radiogroup" aria-label="Connection method">
            {METHODS.map(([value, label, hint]) => (
              <label key={value} className="connection-line">
                <input
                  type="radio"
                  name="connection-method"
                  checked={method === value}
                  onChange={() => setMethod(value)}
                />
                <span className="connection-name">
                  {label}
                  <small>{hint}</small>
                </span>
              </label>
            ))}
          </div>
        )}
        <div className="connection-stack" hidden={method !== 'app'}>
          <p>Authorize access through the app’s connection.</p>
          {servers.map((server, index) => (
            <ServerRow
              key={server.serverId}
              origin={origin}
              name={names[index] ?? server.name}
              server={server}
              compact={!isSeveral}
            />
          ))}
        </div>
        {isExpanded &&
          method === 'api' &&
          apis.map((api) => <SiteApiForm key={api.id} api={api} embedded onSaved={showSaved} />)}
        <small>Connecting to Ask is separate from signing in to this website.</small>
      </div>
    </section>
  );
}
