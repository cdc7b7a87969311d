import { CreditCard, Music, Plus, SquareKanban } from 'lucide-preact';
import { useEffect, useRef, useState } from 'preact/hooks';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { SignInTarget } from '../../../contracts/integrations/connecting.ts';
import type { PendingIntegrationWorkflow } from '../../../contracts/integrations/connection-workflow.ts';
import type { ConnectionStatusLine } from '../../../contracts/integrations/contract.ts';
import { Button } from '../../core/controls/button.tsx';
import { useObservableStore } from '../../core/observable-store.ts';
import { SurfaceElement } from '../../core/surface-element.tsx';
import { surfaceState } from '../../core/surface-state.ts';
import { unsentForms, useUnsentFields } from '../../core/unsent-fields.ts';
import { GoogleConnections, JIRA_FORM } from '../../providers/contract.ts';
import { PreferencesPageHeader } from '../../settings/contract.ts';
import { broadcastConnectionsChanged } from '../connections-changed.ts';
import { Field } from '../form-parts.tsx';
import { WordpressConnectionsSection } from '../wordpress/blogs-section.tsx';
import { Card, type CardProps, Category } from './card.tsx';
import { ConnectedAppsSection } from './connected-apps.tsx';
import { watchIntegrationStatus } from './integration-status.ts';
import { pageState, reveal } from './page-state.ts';

const STATUS_OF: Readonly<Record<SignInTarget, ConnectionStatusLine>> = {
  jira: 'jira-connection-status',
  atlassianAdmin: 'atlassian-connection-status',
  stripe: 'stripe-connection-status',
  youtubeMusic: 'youtube-music-connection-status',
};

const SETUP_LABELS: Readonly<Record<string, string>> = {
  slack: 'Slack browser session',
  atlassian: 'Atlassian Admin API',
  google_workspace: 'Google Workspace Admin API',
};

/** Every service that the agent may use. Each part reads its state when the page appears. */
export function ConnectionsPanel() {
  const { isShown, pending, host } = useObservableStore(pageState);
  useEffect(() => {
    if (isShown && pending?.integration === 'jira') reveal('jira-api-form');
  }, [isShown, pending]);
  if (!isShown) return null;
  return (
    <section id="integrations-panel" className="settings-stack" aria-label="Connections">
      <PreferencesPageHeader
        title="Connections"
        description={`Choose which services ${BRAND_NAME} can use, and understand what each connection allows.`}
      />
      {pending?.runId && <ConnectionWorkflowBanner key={pending.runId} {...pending} />}
      <ConnectedAppsSection />
      <WordpressConnectionsSection />
      <GoogleConnections />
      <Category title="Work & collaboration">
        <JiraCard isRequired={pending?.integration === 'jira'} />
      </Category>
      <Category title="Finance">
        <SignInCard
          icon={CreditCard}
          title="Stripe"
          text="Review balances, payments, and business metrics."
          target="stripe"
        />
      </Category>
      <Category title="Media">
        <SignInCard
          icon={Music}
          title="YouTube Music"
          text="Play and control YouTube Music from tasks or voice."
          target="youtubeMusic"
        />
      </Category>
      <Card
        icon={Plus}
        title="More apps are being added soon"
        text="Don't see the app you need? Let us know which one and we'll consider it for a future release."
        actions={
          <Button type="button" id="request-app-integration" onClick={() => host?.requestApp()}>
            Request an app
          </Button>
        }
      />
    </section>
  );
}

function ConnectionWorkflowBanner({ integration, workflowName }: PendingIntegrationWorkflow) {
  const { isJiraConnected: isReady, onContinue } = useObservableStore(pageState);
  const [title, detail, action] =
    integration !== 'jira'
      ? [
          `${SETUP_LABELS[integration] ?? integration} setup needed for ${workflowName}`,
          'Complete the connection, then return to Tasks to continue this automation.',
        ]
      : isReady
        ? [
            `Jira is ready to create ${workflowName}`,
            'Your report is still paused. Continue when you are ready.',
            'Continue report',
          ]
        : [
            `Set up Jira to create ${workflowName}`,
            'Your report is paused safely. Add a Jira API connection, then continue it from here.',
            'Set up Jira',
          ];
  return (
    <div id="connection-workflow-banner" className="connection-box connection-banner" role="status">
      <strong>{title}</strong>
      <p>{detail}</p>
      <div className="connection-line">
        <small className="connection-name">Workflow paused safely</small>
        {action && (
          <Button
            type="button"
            size="compact"
            onClick={() => (isReady ? onContinue?.() : reveal('jira-api-form'))}
          >
            {action}
          </Button>
        )}
      </div>
    </div>
  );
}

function StatusLine({ id, children }: { readonly id: ConnectionStatusLine; readonly children?: string }) {
  return (
    <SurfaceElement surface="integrations" as="p" role="status" id={id}>
      {children}
    </SurfaceElement>
  );
}

async function signIn(target: SignInTarget): Promise<void> {
  try {
    await pageState.snapshot().host?.openService(target);
  } catch {
    const line = { children: 'Unavailable · connection route missing', className: 'is-error' };
    surfaceState('integrations').patch(STATUS_OF[target], line);
  }
}

/** A service that is used through its website. */
function SignInCard({ target, ...card }: CardProps & { readonly target: SignInTarget }) {
  const button = (
    <SurfaceElement
      surface="integrations"
      as={Button}
      type="button"
      id={`connection-action-${target}`}
      onClick={() => signIn(target)}
    >
      Connect {card.title}
    </SurfaceElement>
  );
  return (
    <Card
      {...card}
      status={<StatusLine id={STATUS_OF[target]}>Sign in to use</StatusLine>}
      actions={button}
    />
  );
}

function JiraCard({ isRequired }: { readonly isRequired: boolean }) {
  const [status, setStatus] = useState('');
  const [isSaving, setSaving] = useState(false);
  const outcome = useRef<HTMLParagraphElement>(null);
  const jiraForm = useRef<HTMLFormElement>(null);
  useUnsentFields(jiraForm, JIRA_FORM);
  // It stands below the fields, and mostly below the window.
  useEffect(() => {
    if (status) outcome.current?.scrollIntoView?.({ block: 'nearest' });
  }, [status]);
  useEffect(watchIntegrationStatus, []);

  async function getToken(): Promise<void> {
    reveal('jira-api-form');
    try {
      await pageState.snapshot().host?.createJiraApiToken();
      setStatus('Atlassian’s API token page is open. Create a token there, copy it, then paste it above.');
    } catch (failure) {
      setStatus(errorMessage(failure));
    }
  }

  async function saveJiraApiCredential(
    event: Event & { readonly currentTarget: HTMLFormElement },
  ): Promise<void> {
    event.preventDefault();
    if (isSaving) return;
    const form = event.currentTarget;
    const inputs = [...form.querySelectorAll('input')];
    const sent = inputs.map(({ value }) => value);
    const [siteUrl = '', email = '', apiToken = ''] = sent;
    setSaving(true);
    setStatus('Saving...');
    try {
      await window.OrvanApi.json('/api/integrations/jira', {
        method: 'POST',
        body: { siteUrl, email, apiToken },
      });
      // What was typed meanwhile has not been saved. Emptied by hand, the fields would stand there as missing.
      const kept = inputs.map(({ value }, index) => (value === sent[index] ? '' : value));
      form.reset();
      unsentForms.keep(JIRA_FORM, {});
      for (const [index, input] of inputs.entries()) input.value = kept[index] ?? '';
      setStatus('Saved locally. Future Jira lookups will use the API first.');
      broadcastConnectionsChanged();
    } catch (failure) {
      setStatus(errorMessage(failure) || 'Could not save Jira API credentials.');
    }
    setSaving(false);
  }

  return (
    <Card
      icon={SquareKanban}
      title="Jira"
      text="Find and draft issues, create them with approval, and manage access."
      isRequired={isRequired}
      status={<StatusLine id={STATUS_OF.jira} />}
      actions={
        <Button type="button" onClick={() => signIn('jira')}>
          Open sign-in
        </Button>
      }
    >
      <details>
        <summary>Configure Jira API</summary>
        <StatusLine id="jira-mcp-status" />
        <StatusLine id={STATUS_OF.atlassianAdmin} />
        <div className="connection-buttons">
          <Button type="button" onClick={getToken}>
            Get token from Atlassian
          </Button>
          <Button type="button" onClick={() => signIn('atlassianAdmin')}>
            Open Atlassian Admin
          </Button>
        </div>
        <form ref={jiraForm} id="jira-api-form" className="connection-form" onSubmit={saveJiraApiCredential}>
          <Field
            label="Site URL"
            name="siteUrl"
            inputMode="url"
            placeholder="https://your-site.atlassian.net"
          />
          <Field label="Atlassian email" name="email" type="email" placeholder="you@company.com" />
          <Field label="API token" name="apiToken" type="password" placeholder="Paste API token" />
          <Button type="submit" variant="primary" disabled={isSaving}>
            Save Jira API
          </Button>
          <small>
            Create the token in{' '}
            <button type="button" className="connection-link" onClick={getToken}>
              Atlassian Account → Security → API tokens
            </button>
            , then paste it here.
          </small>
          <p ref={outcome} role="status">
            {status}
          </p>
        </form>
      </details>
    </Card>
  );
}
