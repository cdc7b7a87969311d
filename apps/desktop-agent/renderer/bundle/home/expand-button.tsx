import { ChevronDown } from 'lucide-preact';

export interface ExpandButtonProps {
  readonly id: string;
  readonly controls: string;
  /** What opens and closes, as in "Show tasks". */
  readonly subject: string;
  readonly isExpanded: boolean;
  readonly onToggle: () => void;
}

export function ExpandButton({ id, controls, subject, isExpanded, onToggle }: ExpandButtonProps) {
  const label = `${isExpanded ? 'Hide' : 'Show'} ${subject}`;
  return (
    <button
      id={id}
      type="button"
      className="ui-icon-button home-card-expand"
      aria-label={label}
      title={label}
      aria-expanded={isExpanded}
      aria-controls={controls}
      onClick={onToggle}
    >
      <ChevronDown size={16} aria-hidden="true" />
    </button>
  );
}
