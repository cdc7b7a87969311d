import type { ComponentChildren } from 'preact';
import { useRef, useState } from 'preact/hooks';
import { unsentForms, useUnsentFields } from '../unsent-fields.ts';
import { Button } from './button.tsx';

export const EXAMPLE_SITE = 'example.com';

/** Adds a website to a list of them. */
export function SiteForm({
  label,
  add,
  disabled = false,
  children,
}: {
  readonly label: string;
  /** Whether the site was taken; if not, the text comes back to be corrected. */
  readonly add: (site: string) => Promise<boolean>;
  readonly disabled?: boolean;
  /** What else is asked, between the site and the button. */
  readonly children?: ComponentChildren;
}) {
  const [site, setSite] = useState('');
  const own = useRef<HTMLFormElement>(null);
  useUnsentFields(own, label);

  async function submit(event: SubmitEvent): Promise<void> {
    event.preventDefault();
    setSite('');
    unsentForms.keep(label, {});
    if (!(await add(site))) setSite((typedSince) => typedSince || site);
  }

  return (
    <form ref={own} className="ui-site-form" onSubmit={submit}>
      <input
        name="site"
        className="ui-field"
        inputMode="url"
        autoCapitalize="none"
        autoCorrect="off"
        spellcheck={false}
        aria-label={label}
        placeholder={EXAMPLE_SITE}
        value={site}
        onInput={(event) => setSite(event.currentTarget.value)}
      />
      {children}
      <Button type="submit" disabled={disabled || !site.trim()}>
        Add
      </Button>
    </form>
  );
}
