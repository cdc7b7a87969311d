// Connects what discovery did not find: an MCP server by its address, or an API by its base URL and a key.
import { Code, Plug, X } from 'lucide-preact';
import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import type { GenericApiConnection } from '#shared/providers/site-access.ts';
import { parseSecureUrl } from '#shared/web/web-url.ts';
import { Button } from '../core/controls/button.tsx';
import { Select } from '../core/controls/select.tsx';
import { feature } from '../core/registry.ts';
import { unsentFormsOfSites, useUnsentFields } from '../core/unsent-fields.ts';
import { broadcastConnectionsChanged } from './connections-changed.ts';
import { Alert, Field, Steps, takeFields, useReturnToField } from './form-parts.tsx';

export interface ManualConnectionFormProps {
  /** The website that the connection belongs to, if any. */
  readonly origin: string;
  readonly method: 'mcp' | 'api';
  /** The API connection that is being replaced. */
  readonly initialConnection?: Pick<GenericApiConnection, 'id' | 'label' | 'baseUrl' | 'pathPrefixes'>;
  readonly onClose: () => void;
  readonly onSaved: () => void;
}

type Fields = Readonly<Record<string, string | undefined>>;
type Outcome = { readonly status?: string; readonly error?: string };

const METHODS = {
  mcp: {
    Icon: Plug,
    title: 'Connect MCP',
    intro: 'Enter the server’s HTTPS MCP URL to connect, even if it isn’t listed in a catalog.',
    guide: 'Where to find the MCP URL',
    steps: [
      'Open the service’s documentation and look for MCP or AI integrations.',
      'Copy the HTTPS URL labeled as the remote MCP server endpoint. Use the endpoint itself, rather than a documentation link.',
      'If you only find an installation command, ask the provider or your administrator for a remote HTTPS endpoint. This form connects remote servers.',
    ],
    submit: ['Connect MCP', 'Connecting…'],
    failure: 'Could not connect. Check the public HTTPS MCP URL and try again.',
    save: connectServer,
  },
  api: {
    Icon: Code,
    title: 'Connect API',
    intro: 'Add API access for this website, even if it wasn’t detected.',
    guide: 'Where to find API details',
    steps: [
      'Find the API base URL and supported paths in the service’s developer documentation. For example: https://api.example.com and /v1/.',
      'In account or workspace settings, look for Developers, API keys, or Access tokens. Create a token with the access you need.',
      'Follow the documentation’s authentication format. Choose Bearer token, or API key header and enter the exact X- header name, such as X-API-Key.',
    ],
    submit: ['Save API access', 'Saving…'],
    failure:
      'Could not save API access. Check the URL, allowed paths, authentication, and secure storage, then try again.',
    save: saveApi,
  },
};

export function ManualConnectionForm(props: ManualConnectionFormProps) {
  const { origin, method, initialConnection, onClose, onSaved } = props;
  const { Icon, title, intro, guide, steps, submit, failure, save } = METHODS[method];
  const [isSaving, setSaving] = useState(false);
  const [outcome, setOutcome] = useState<Outcome>({});
  const form = useRef<HTMLFormElement>(null);
  const unsentForm = `${method} ${initialConnection?.id ?? origin}`;
  useUnsentFields(form, unsentForm, unsentFormsOfSites);
  useReturnToField(form, isSaving);
  // At once: shortly after the press that opened it, the web page beside it gets the keyboard back.
  useLayoutEffect(() => form.current?.querySelector('input')?.focus(), []);

  async function send(event: Event): Promise<void> {
    event.preventDefault();
    if (isSaving || !form.current) return;
    const fields = takeFields(form.current);
    setSaving(true);
    setOutcome({});
    const saved: Outcome = await save(fields, props).catch(() => ({ error: failure }));
    setOutcome(saved);
    setSaving(false);
    if (saved.error) return;
    unsentFormsOfSites.keep(unsentForm, {});
    broadcastConnectionsChanged();
    onSaved();
  }

  return (
    <section className="connection-box" aria-label={title}>
      <header className="connection-line">
        <Icon size={16} aria-hidden="true" />
        <div className="connection-name">
          <strong>{title}</strong>
          <small>{URL.parse(origin)?.hostname ?? 'Remote MCP server'}</small>
        </div>
        <button
          type="button"
          className="ui-icon-button"
          aria-label="Close setup"
          title="Close setup"
          disabled={isSaving}
          onClick={onClose}
        >
          <X size={16} aria-hidden="true" />
        </button>
      </header>
      <p>{intro}</p>
      <details>
        <summary>{guide}</summary>
        <Steps steps={steps} />
      </details>
      <form ref={form} className="connection-form" onSubmit={send}>
        <fieldset disabled={isSaving}>
          {method === 'mcp' ? (
            <Field
              label="MCP server URL"
              name="endpoint"
              type="url"
              placeholder="https://mcp.example.com/mcp"
            />
          ) : (
            <ApiFields initialConnection={initialConnection} />
          )}
        </fieldset>
        <Alert text={outcome.error} />
        {outcome.status && <p role="status">{outcome.status}</p>}
        <Button type="submit" variant="primary" size="compact" disabled={isSaving}>
          {submit[Number(isSaving)]}
        </Button>
      </form>
    </section>
  );
}

function ApiFields({ initialConnection: initial }: Pick<ManualConnectionFormProps, 'initialConnection'>) {
  const [scheme, setScheme] = useState('bearer');
  return (
    <>
      <Field
        label="Connection name"
        name="label"
        maxLength={100}
        placeholder="My workspace"
        defaultValue={initial?.label}
      />
      <Field
        label="API base URL"
        name="baseUrl"
        type="url"
        placeholder="https://api.example.com"
        defaultValue={initial?.baseUrl}
        hint="Use the HTTPS origin without a path or query."
      />
      <Field
        label="Allowed API paths"
        name="pathPrefixes"
        placeholder="/v1/"
        defaultValue={initial?.pathPrefixes.join(', ')}
        hint="End each path with /. Separate multiple paths with commas."
      />
      <div className="connection-field">
        <span aria-hidden="true">Authentication</span>
        <Select
          name="scheme"
          aria-label="Authentication"
          value={scheme}
          onChange={(event) => setScheme(event.currentTarget.value)}
        >
          <option value="bearer">Bearer token</option>
          <option value="header">API key header</option>
        </Select>
      </div>
      {scheme === 'header' && (
        <Field
          label="Header name"
          name="headerName"
          maxLength={100}
          pattern="[xX]-[A-Za-z0-9\-]+"
          placeholder="X-API-Key"
        />
      )}
      <Field
        label={scheme === 'header' ? 'API key' : 'Access token'}
        name="token"
        type="password"
        maxLength={8192}
        hint="Your token is stored securely on this device and sent only to the API origin you specify."
      />
    </>
  );
}

async function connectServer(fields: Fields, { origin }: ManualConnectionFormProps): Promise<Outcome> {
  const url = parseSecureUrl(fields.endpoint?.trim());
  if (!url || url.search || url.hash) throw new Error('Not the address of an MCP server.');
  const { href: endpoint, hostname: label } = url;
  const server = { origin: origin || url.origin, serverId: await serverIdOf(endpoint) };
  const status = await feature('mcpConnectionFlow').connect(
    { ...server, endpoint, label, reconnected: false },
    'connect-direct',
  );
  if (!status || status.error || status.state === 'error') {
    return { error: status?.error || 'Could not connect to the MCP server. Try again.' };
  }
  if (status.state === 'connected') return { status: 'Connected to Ask.' };
  return {
    status: status.authorizationUrl
      ? 'Finish authorization in the opened tab, then return here.'
      : 'Authorization is required. Close setup and use the connection’s authorization controls.',
  };
}

/** The id that the runtime will give the server. */
async function serverIdOf(endpoint: string): Promise<string> {
  const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', new TextEncoder().encode(endpoint)));
  return [...digest.slice(0, 12)].map((byte) => byte.toString(16).padStart(2, '0')).join('');
}

async function saveApi(
  fields: Fields,
  { origin, initialConnection }: ManualConnectionFormProps,
): Promise<Outcome> {
  const { label = '', baseUrl = '', pathPrefixes = '', scheme = 'bearer', headerName, token = '' } = fields;
  await window.OrvanApi.json('/api/generic-api-connections', {
    method: 'POST',
    body: {
      id: initialConnection?.id,
      label: label.trim(),
      websiteOrigin: origin,
      baseUrl: baseUrl.trim(),
      pathPrefixes: pathPrefixes
        .split(',')
        .map((path) => path.trim())
        .filter(Boolean),
      credential: { scheme, headerName: headerName?.trim(), value: token },
    },
  });
  return {
    status:
      'API access saved on this device. Ask can use it for this website. Credentials will be checked on your first request.',
  };
}
