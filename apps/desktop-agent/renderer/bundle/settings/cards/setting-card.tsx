import { Lock, type LucideIcon } from 'lucide-preact';
import type { ComponentChildren } from 'preact';
import { useEffect } from 'preact/hooks';
import { classNames } from '../../core/controls/class-names.ts';

export interface Status {
  readonly text: string;
  readonly tone?: 'pending' | 'success' | 'error';
}

/**
 * An empty status, which keeps the place of what a card is yet to say, or all that is below would move under
 * the pointer.
 */
export const NOTHING_YET: Status = { text: '\u00A0' };

export const pending = (text: string): Status => ({ text, tone: 'pending' });
export const succeeded = (text: string): Status => ({ text, tone: 'success' });
export const failed = (text: string): Status => ({ text, tone: 'error' });

interface SettingCardProps {
  readonly id?: string;
  readonly icon: LucideIcon;
  /** What the page’s heading leaves open. */
  readonly category?: string;
  readonly title: string;
  readonly text: string;
  readonly status?: Status | null;
  /** Its controls, beside the text. */
  readonly children?: ComponentChildren;
  /** What needs the card's whole width. */
  readonly below?: ComponentChildren;
}

/** One setting on a Preferences page. */
export function SettingCard({
  id,
  icon: Icon,
  category,
  title,
  text,
  status,
  children,
  below,
}: SettingCardProps) {
  return (
    <section id={id} className="ui-card setting-card" aria-label={title}>
      <Icon aria-hidden="true" />
      <div className="setting-text">
        {category && <small>{category}</small>}
        <h2>{title}</h2>
        <p>{text}</p>
        <StatusLine status={status} />
      </div>
      {children && <div className="ui-actions">{children}</div>}
      {below && <div className="setting-below">{below}</div>}
    </section>
  );
}

export function StatusLine({ status }: { readonly status?: Status | null }) {
  return (
    <p role="status" className={classNames('setting-status', status?.tone && `is-${status.tone}`)}>
      {status?.text}
    </p>
  );
}

export function PreferencesPageHeader(props: { readonly title: string; readonly description: string }) {
  return (
    <header className="settings-header">
      <div>
        <h1>{props.title}</h1>
        <p>{props.description}</p>
      </div>
      <span className="pill">
        <Lock size={12} aria-hidden="true" />
        On this device
      </span>
    </header>
  );
}

/** Reads now and whenever the person comes back: what the system decides may have changed meanwhile. */
export function useReadOnFocus(read: () => unknown): void {
  useEffect(() => {
    read();
    window.addEventListener('focus', read);
    return () => window.removeEventListener('focus', read);
  }, []);
}
