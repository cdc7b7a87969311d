// What the forms and rows of connections have in common.
import type { ComponentProps, RefObject } from 'preact';
import { useId, useLayoutEffect } from 'preact/hooks';
import { isFocusLost } from '../../page/utilities/is-focus-lost.ts';

export interface FieldProps extends Omit<ComponentProps<'input'>, 'label'> {
  readonly label: string;
  readonly hint?: string;
}

export function Field({ label, hint, ...input }: FieldProps) {
  const hintId = useId();
  const props = { required: true, maxLength: 2048, autocomplete: 'off', spellcheck: false, ...input };
  return (
    <div className="connection-field">
      <label>
        {label}
        <input
          className="ui-field"
          aria-describedby={hint && hintId}
          {...(props as ComponentProps<'input'>)}
        />
      </label>
      {hint && <small id={hintId}>{hint}</small>}
    </div>
  );
}

/**
 * Returns the keyboard to a form after it was sent: its fields are off meanwhile, which takes it from them. Whoever
 * typed in one goes on there, and sees why it was refused. In a task the message field had the keyboard meanwhile:
 * whoever has written there stays.
 */
export function useReturnToField(form: RefObject<HTMLFormElement | null>, isSending: boolean): void {
  useLayoutEffect(() => {
    const field = document.activeElement;
    if (!isSending || !(field instanceof HTMLInputElement) || !form.current?.contains(field)) return;
    const composers = [...document.querySelectorAll<HTMLTextAreaElement>('.composer textarea')];
    const drafts = composers.map(({ value }) => value);
    return () => {
      const isUnused = composers.some(
        (composer, index) => composer === document.activeElement && composer.value === drafts[index],
      );
      if (!isFocusLost(document) && !isUnused) return;
      field.focus();
      form.current?.querySelector('[role=alert]')?.scrollIntoView?.({ block: 'nearest' });
    };
  }, [isSending]);
}

/** The fields of a form by their names. */
export function readFields(form: HTMLFormElement): Record<string, string> {
  return Object.fromEntries([...new FormData(form)].map(([name, value]) => [name, String(value)]));
}

/** Reads the fields of a form. Secrets leave it at once, however the saving ends. */
export function takeFields(form: HTMLFormElement): Record<string, string> {
  const fields = readFields(form);
  for (const secret of form.querySelectorAll<HTMLInputElement>('input[type=password]')) {
    secret.value = '';
    secret.dispatchEvent(new Event('input', { bubbles: true }));
  }
  return fields;
}

export function Alert({ text }: { readonly text?: string }) {
  return text ? (
    <p role="alert" className="connection-error">
      {text}
    </p>
  ) : null;
}

export function VerificationCode({ code }: { readonly code: string }) {
  return (
    <p className="verification-code">
      Enter verification code <strong>{code}</strong> in the authorization tab.
    </p>
  );
}

export function Steps({ steps }: { readonly steps: readonly string[] }) {
  return (
    <ol>
      {steps.map((step) => (
        <li key={step}>{step}</li>
      ))}
    </ol>
  );
}
