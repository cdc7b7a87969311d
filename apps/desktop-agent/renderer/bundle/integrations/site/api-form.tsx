import { useEffect, useRef, useState } from 'preact/hooks';
import { isOneOf } from '#shared/checks.ts';
import type { SiteApi, SiteApiGuidance } from '#shared/providers/site-access.ts';
import { sendPageEvent } from '../../../page/utilities/page-events.ts';
import { Button } from '../../core/controls/button.tsx';
import { unsentFormsOfSites, useUnsentFields } from '../../core/unsent-fields.ts';
import { Alert, Field, Steps, takeFields, useReturnToField } from '../form-parts.tsx';
import { usePanelMemoryState } from './panel-memory.ts';

export const API_SAVED = 'API access saved. Ask your question below.';

const STATUS = {
  configured: 'Saved on this device',
  other_site: 'Saved for another site',
  reconnect_required: 'Reconnect API access',
  missing: 'API access available',
};

const STORED_HERE = 'Your token will be stored securely on this device.';

const FORM_HINTS = {
  configured:
    'Your API credentials are saved securely. Enter new credentials below only to replace them. Your saved access stays unchanged until you save.',
  other_site:
    'The saved credentials are for another site. Those you enter for this one take their place once you save.',
  reconnect_required: STORED_HERE,
  missing: STORED_HERE,
};

interface SiteApiFormProps {
  readonly api: SiteApi;
  /** Inside the card of a site that has other ways in too. */
  readonly embedded?: boolean;
  readonly onSaved?: () => void;
}

/** The key for an API that this build knows how to use on the site. */
export function SiteApiForm({ api, embedded = false, onSaved }: SiteApiFormProps) {
  const { origin, id, label, savePath, credentialStatus } = api;
  const isConfigured = isOneOf(credentialStatus, ['configured', 'other_site']);
  const [isExpanded, setExpanded] = usePanelMemoryState([origin, id, 'expanded'], embedded && !isConfigured);
  const [phase, setPhase] = useState<'idle' | 'saving' | 'saved' | 'failed'>('idle');
  const isSaving = phase === 'saving';
  const form = useRef<HTMLFormElement>(null);
  useReturnToField(form, isSaving);

  function show(expanded: boolean, next: typeof phase): void {
    unsentFormsOfSites.keep(unsentName(api), {});
    setExpanded(expanded);
    setPhase(next);
  }

  async function save(event: Event & { readonly currentTarget: HTMLFormElement }): Promise<void> {
    event.preventDefault();
    if (isSaving) return;
    const body = takeFields(event.currentTarget);
    setPhase('saving');
    try {
      await window.OrvanApi.json(savePath, { method: 'POST', body });
    } catch {
      return setPhase('failed');
    }
    show(false, 'saved');
    sendPageEvent('api-connection-state', { origin, id, credentialStatus: 'configured' });
    onSaved?.();
  }

  const failure = isConfigured
    ? 'Could not replace API access. Your saved credentials are unchanged.'
    : 'Could not save API access.';
  return (
    <section
      className="connection-stack"
      aria-label={`${label} API connection`}
      data-status={credentialStatus}
    >
      {!(embedded && isExpanded) && (
        <div className="connection-line">
          <div className="connection-name">
            <strong>{label} API</strong>
            <small>{STATUS[credentialStatus]}</small>
          </div>
          <Button type="button" size="compact" disabled={isSaving} onClick={() => show(!isExpanded, 'idle')}>
            {isExpanded ? 'Cancel' : isConfigured ? 'Manage' : 'Connect API'}
          </Button>
        </div>
      )}
      {phase === 'saved' && <p role="status">{API_SAVED}</p>}
      {isExpanded && (
        <form ref={form} className="connection-form" onSubmit={save}>
          <p>{FORM_HINTS[credentialStatus]}</p>
          <ApiFields api={api} isSaving={isSaving} />
          <Button type="submit" variant="primary" size="compact" disabled={isSaving}>
            {isSaving ? 'Saving…' : isConfigured ? 'Replace API access' : 'Save API access'}
          </Button>
          {phase === 'failed' && (
            <Alert text={`${failure} Check the fields and secure storage, then enter the token again.`} />
          )}
        </form>
      )}
    </section>
  );
}

const unsentName = ({ origin, id }: SiteApi) => `api ${origin} ${id}`;

function ApiFields({ api, isSaving }: { readonly api: SiteApi; readonly isSaving: boolean }) {
  const own = useRef<HTMLFieldSetElement>(null);
  useUnsentFields(own, unsentName(api), unsentFormsOfSites);
  return (
    <fieldset ref={own} disabled={isSaving}>
      <TokenGuide origin={api.origin} id={api.id} />
      {api.fields.map(({ helpText, name, type, label, placeholder, minLength, defaultValue }) => (
        <Field
          key={name}
          name={name}
          type={type}
          label={label}
          placeholder={placeholder}
          minLength={minLength}
          defaultValue={defaultValue}
          hint={helpText}
        />
      ))}
    </fieldset>
  );
}

/** Where and how the site gives out tokens. */
function TokenGuide({ origin, id }: Pick<SiteApi, 'origin' | 'id'>) {
  const [guide, setGuide] = useState<SiteApiGuidance | 'loading' | 'unavailable'>('loading');
  const [tries, setTries] = useState(0);
  const [link, setLink] = useState<'idle' | 'opening' | 'failed'>('idle');
  useEffect(() => {
    const abort = new AbortController();
    const { signal } = abort;
    setGuide('loading');
    window.OrvanApi.json('/api/integrations/setup-guidance', {
      method: 'POST',
      body: { origin, id },
      signal,
    }).then(
      (reply) => signal.aborted || setGuide(reply.guide ?? { available: false }),
      () => signal.aborted || setGuide('unavailable'),
    );
    return () => abort.abort();
  }, [tries]);

  async function open(url: string): Promise<void> {
    if (link === 'opening') return;
    setLink('opening');
    const opened = await window.orvanBrowser?.openAuthorizationUrl?.(url).catch(() => null);
    setLink(opened?.ok ? 'idle' : 'failed');
  }

  if (guide === 'loading') return <small role="status">Looking up setup instructions…</small>;
  if (guide === 'unavailable') {
    return (
      <div className="connection-stack">
        <small>Setup instructions are temporarily unavailable. You can still enter an existing token.</small>
        <Button type="button" size="compact" onClick={() => setTries(tries + 1)}>
          Retry instructions
        </Button>
      </div>
    );
  }
  if (!guide.available) return <small>No verified setup guide was found for this site.</small>;
  const [source] = guide.sources;
  return (
    <div className="connection-stack">
      <strong>{guide.title}</strong>
      <p>Create a token in the new tab, then return here to paste it and save.</p>
      <Button
        type="button"
        size="compact"
        title={guide.url}
        disabled={link === 'opening'}
        onClick={() => open(guide.url)}
      >
        {link === 'opening' ? 'Opening…' : guide.linkLabel}
      </Button>
      <details>
        <summary>How to create a token</summary>
        <Steps steps={guide.steps} />
        {source && (
          <button type="button" className="connection-link" title={source} onClick={() => open(source)}>
            Publisher documentation
          </button>
        )}
      </details>
      {link === 'failed' && <Alert text="Could not open token settings. Try again." />}
    </div>
  );
}
