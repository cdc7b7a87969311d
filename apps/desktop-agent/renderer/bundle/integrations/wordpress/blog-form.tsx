import type { TargetedSubmitEvent } from 'preact';
import { useRef, useState } from 'preact/hooks';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { WordpressConnection } from '#shared/publishing/contract.ts';
import { withScheme } from '../../../page/utilities/url-utils.ts';
import { Button } from '../../core/controls/button.tsx';
import { unsentForms, useUnsentFields } from '../../core/unsent-fields.ts';
import { Alert, Field, readFields, useReturnToField } from '../form-parts.tsx';
import { useConnectionSetupDraft } from './setup-draft.ts';

/**
 * The name under which the form's text is kept. What is typed in a task stands on the Connections page, too.
 */
export const UNSENT_BLOG = 'wordpress';

export interface WordpressConnectionFormProps {
  readonly onConnected: (blog: WordpressConnection) => unknown;
  readonly disabled?: boolean;
  /** Under which the typed values are kept. */
  readonly draftScope?: string;
  readonly initialFields?: { readonly label?: string | null; readonly siteUrl?: string | null };
}

/**
 * Connects a blog on a server of the person's own. WordPress shows an application password only once, so it stays in the
 * form until the blog is connected.
 */
export function WordpressConnectionForm(props: WordpressConnectionFormProps) {
  const { onConnected, disabled = false, draftScope, initialFields } = props;
  const draft = useConnectionSetupDraft(draftScope, {
    label: initialFields?.label ?? '',
    siteUrl: initialFields?.siteUrl ?? '',
    username: '',
  });
  const [isSubmitting, setSubmitting] = useState(false);
  const [status, setStatus] = useState('');
  const [error, setError] = useState('');
  const isOff = disabled || isSubmitting;
  const own = useRef<HTMLFormElement>(null);
  useUnsentFields(own, UNSENT_BLOG);
  useReturnToField(own, isSubmitting);

  async function submit(event: TargetedSubmitEvent<HTMLFormElement>): Promise<void> {
    event.preventDefault();
    if (isOff) return;
    const form = event.currentTarget;
    const { label = '', siteUrl = '', username = '', applicationPassword = '' } = readFields(form);
    setSubmitting(true);
    setError('');
    setStatus('Checking your blog…');
    try {
      const { connection } = await window.OrvanApi.json('/api/publishing/wordpress/connections', {
        method: 'POST',
        body: { label, siteUrl, username, applicationPassword, hosting: 'self_hosted' },
      });
      draft.clear();
      unsentForms.keep(UNSENT_BLOG, {});
      form.reset();
      setStatus('Blog connected. Continue to review your post.');
      await onConnected(connection);
    } catch (failure) {
      setStatus('');
      setError(errorMessage(failure) || 'Could not connect this blog.');
    }
    setSubmitting(false);
  }

  const kept = (name: 'label' | 'siteUrl' | 'username') => ({
    name,
    value: draft.values[name],
    disabled: isOff,
    onInput: (event: Event) => draft.update({ [name]: (event.currentTarget as HTMLInputElement).value }),
  });
  return (
    <form ref={own} className="connection-form" aria-label="Connect a blog" onSubmit={submit}>
      <Field label="Blog name" maxLength={100} placeholder="My blog" {...kept('label')} />
      <Field
        label="Blog URL"
        type="url"
        placeholder="https://example.com/blog"
        hint="Use your blog’s address, including a subdirectory such as /blog if needed."
        {...kept('siteUrl')}
        onChange={({ currentTarget: field }) => {
          // The browser checks the field next.
          field.value = withScheme(field.value);
          draft.update({ siteUrl: field.value });
        }}
      />
      <Field label="WordPress username" {...kept('username')} />
      <Field
        label="WordPress application password"
        name="applicationPassword"
        type="password"
        disabled={isOff}
        hint="Create one in WordPress → Users → Profile → Application Passwords. Your usual sign-in password won’t work here."
      />
      <details>
        <summary>Where do I find an application password?</summary>
        <p>
          In your WordPress dashboard, open Users → Profile → Application Passwords. Name a new password “
          {BRAND_NAME}”, create it, and paste it here. Use this application password rather than your usual
          sign-in password.
        </p>
        <p>If Application Passwords is missing, ask your site administrator to enable it for your account.</p>
      </details>
      {/* Below the button it could lie out of sight. */}
      <Alert text={error} />
      <Button type="submit" variant="primary" disabled={isOff} aria-busy={isSubmitting}>
        {isSubmitting ? 'Connecting…' : 'Connect blog'}
      </Button>
      <small>Credentials stay on this device. Connecting checks access without creating a post.</small>
      {status && <p role="status">{status}</p>}
    </form>
  );
}
