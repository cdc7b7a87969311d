import { X } from 'lucide-preact';
import type { ComponentChildren } from 'preact';

export interface ToastViewProps {
  readonly message: string;
  readonly detail?: string;
  readonly icon?: ComponentChildren;
  readonly actions?: ComponentChildren;
  readonly onDismiss?: () => void;
}

export function ToastView({ message, detail, icon, actions, onDismiss }: ToastViewProps) {
  if (!message) return null;
  return (
    <div className="app-toast" role="status" aria-live="polite">
      {icon && (
        <span className="app-toast-icon" aria-hidden="true">
          {icon}
        </span>
      )}
      {detail ? (
        <span className="app-toast-text">
          <strong>{message}</strong>
          <small>{detail}</small>
        </span>
      ) : (
        <span className="app-toast-text">{message}</span>
      )}
      {actions}
      <button type="button" className="ui-icon-button" aria-label="Dismiss" onClick={onDismiss}>
        <X size={16} aria-hidden="true" />
      </button>
    </div>
  );
}
