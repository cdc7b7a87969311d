import { render, type TargetedSubmitEvent } from 'preact';
import { useLayoutEffect, useRef, useState } from 'preact/hooks';

import { SITE_URL_HOSTS } from '#shared/policy/site-url-contract.ts';
import type { InlineJiraForm, SubmitJiraSetup } from '../../../contracts/providers/setup.ts';
import { Button } from '../../core/controls/button.tsx';
import { useUnsentFields } from '../../core/unsent-fields.ts';
import './setup-form.css';

const TOKENS_URL = `https://${SITE_URL_HOSTS.atlassianApiTokens}/manage-profile/security/api-tokens`;

/** The name under which the form's text is kept. What is typed here stands on the Connections page, too. */
export const JIRA_FORM = 'jira';

/** The form that a paused automation shows in its task. */
export function createInlineJiraForm(): InlineJiraForm {
  const place = document.getElementById('task-inline-jira-setup') as HTMLElement;
  let openings = 0;
  return Object.freeze({
    open: (onSubmit, typed, { takesKeyboard }) =>
      render(
        <InlineJiraSetupForm
          key={++openings}
          onSubmit={onSubmit}
          typed={typed}
          takesKeyboard={takesKeyboard}
        />,
        place,
      ),
    close: () => render(null, place),
  } satisfies InlineJiraForm);
}

interface InlineJiraSetupFormProps {
  readonly onSubmit: SubmitJiraSetup;
  readonly typed: Record<string, string>;
  readonly takesKeyboard: boolean;
}

function InlineJiraSetupForm({ onSubmit, typed, takesKeyboard }: InlineJiraSetupFormProps) {
  const [status, setStatus] = useState('');
  const [refusal, setRefusal] = useState('');
  const [isBusy, setBusy] = useState(false);
  const first = useRef<HTMLInputElement>(null);
  const form = useRef<HTMLFormElement>(null);
  useUnsentFields(form, JIRA_FORM);
  useLayoutEffect(() => {
    if (takesKeyboard) first.current?.focus();
  }, []);
  useLayoutEffect(() => {
    form.current?.querySelector('[role=alert]')?.scrollIntoView?.({ block: 'nearest' });
  }, [refusal]);

  async function submit(event: TargetedSubmitEvent<HTMLFormElement>): Promise<void> {
    event.preventDefault();
    if (isBusy) return;
    const fields = new FormData(event.currentTarget);
    const sent = (name: string) => String(fields.get(name));
    setBusy(true);
    setRefusal('');
    setStatus('Saving your local connection…');
    await onSubmit(
      { siteUrl: sent('siteUrl'), email: sent('email'), apiToken: sent('apiToken') },
      setStatus,
    ).catch((error) =>
      setRefusal(
        error instanceof Error ? error.message : 'I couldn’t connect Jira. Check your details and try again.',
      ),
    );
    setBusy(false);
  }

  return (
    <form
      ref={form}
      className="ui-card inline-jira-setup"
      aria-labelledby="task-inline-jira-setup-title"
      onSubmit={submit}
      onInput={({ target }) => {
        const { name, value } = target as HTMLInputElement;
        typed[name] = value;
      }}
    >
      <strong id="task-inline-jira-setup-title">Connect Jira</strong>
      <label>
        Jira site URL
        <input
          ref={first}
          className="ui-field"
          name="siteUrl"
          defaultValue={typed.siteUrl}
          autoComplete="url"
          placeholder="https://your-site.atlassian.net"
          required
        />
      </label>
      <label>
        Atlassian email
        <input
          className="ui-field"
          name="email"
          defaultValue={typed.email}
          type="email"
          autoComplete="email"
          placeholder="you@company.com"
          required
        />
      </label>
      <label>
        API token
        <input
          className="ui-field"
          name="apiToken"
          defaultValue={typed.apiToken}
          type="password"
          autoComplete="off"
          placeholder="Paste API token"
          required
        />
      </label>
      <small>
        Need a token?{' '}
        <a href={TOKENS_URL} target="_blank" rel="noopener noreferrer">
          Create one in Atlassian
        </a>
        . Your connection stays on this device.
      </small>
      <footer>
        {refusal ? (
          <small key="refusal" role="alert">
            {refusal}
          </small>
        ) : (
          <small role="status">{status}</small>
        )}
        <Button type="submit" variant="primary" disabled={isBusy}>
          Connect & continue
        </Button>
      </footer>
    </form>
  );
}
