import type { ComponentProps } from 'preact';
import { classNames } from './class-names.ts';

export interface CompactSwitchProps
  extends Omit<ComponentProps<'input'>, 'checked' | 'onChange' | 'label' | 'role' | 'className' | 'type'> {
  readonly checked?: boolean;
  readonly onChange?: (checked: boolean) => void;
  readonly label?: string;
  readonly role?: 'switch' | 'checkbox';
  readonly className?: string;
}

export function CompactSwitch({
  checked = false,
  onChange,
  label,
  role,
  className,
  ...rest
}: CompactSwitchProps) {
  return (
    <label className={classNames('compact-switch', className)}>
      <input
        {...rest}
        type="checkbox"
        role={role}
        aria-label={label}
        aria-checked={role === 'switch' ? checked : undefined}
        checked={checked}
        onChange={(event) => onChange?.(event.currentTarget.checked)}
      />
      <span aria-hidden="true" />
    </label>
  );
}
