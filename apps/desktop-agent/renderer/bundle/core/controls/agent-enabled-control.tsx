import { CompactSwitch } from './compact-switch.tsx';

export interface AgentEnabledControlProps {
  /** Absent while it is still being loaded. */
  readonly enabled?: boolean;
  readonly label: string;
  readonly onLabel?: string;
  readonly offLabel?: string;
  readonly disabled?: boolean;
  readonly onChange?: (enabled: boolean) => void;
}

export function AgentEnabledControl({
  enabled,
  label,
  onLabel = 'On',
  offLabel = 'Off',
  disabled = false,
  onChange,
}: AgentEnabledControlProps) {
  const isLoading = enabled === undefined;
  return (
    <div className="agent-enabled-control">
      <span aria-hidden="true">{isLoading ? 'Loading…' : enabled ? onLabel : offLabel}</span>
      <CompactSwitch
        role="switch"
        label={label}
        checked={enabled === true}
        disabled={disabled || isLoading}
        onChange={onChange}
      />
    </div>
  );
}
