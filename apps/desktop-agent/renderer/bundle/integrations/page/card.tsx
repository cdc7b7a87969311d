import type { LucideIcon } from 'lucide-preact';
import type { ComponentChildren } from 'preact';
import { classNames } from '../../core/controls/class-names.ts';

export function Category({
  title,
  children,
}: {
  readonly title: string;
  readonly children: ComponentChildren;
}) {
  return (
    <section className="connection-category" aria-label={title}>
      <header>
        <h2>{title}</h2>
        <small>1 app</small>
      </header>
      {children}
    </section>
  );
}

export interface CardProps {
  readonly icon: LucideIcon;
  readonly title: string;
  readonly text: string;
  readonly isRequired?: boolean;
  readonly status?: ComponentChildren;
  readonly actions?: ComponentChildren;
  readonly children?: ComponentChildren;
}

export function Card({ icon: Icon, title, text, isRequired, status, actions, children }: CardProps) {
  return (
    <article
      className={classNames('ui-card setting-card connection-card', isRequired && 'is-workflow-required')}
      aria-label={title}
    >
      <Icon aria-hidden="true" />
      <div className="setting-text">
        <h3>{title}</h3>
        <p>{text}</p>
        {status}
      </div>
      {actions && <div className="ui-actions">{actions}</div>}
      {children && <div className="setting-below">{children}</div>}
    </article>
  );
}
