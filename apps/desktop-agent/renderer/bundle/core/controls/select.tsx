import { ChevronDown } from 'lucide-preact';
import type { ComponentProps } from 'preact';
import { classNames } from './class-names.ts';

export type SelectProps = ComponentProps<'select'> & {
  readonly className?: string;
  readonly wrapperClassName?: string;
};

export function SelectControl({ className, ...rest }: SelectProps) {
  return <select {...rest} className={classNames('ui-select-control', className)} />;
}

function SelectChevron() {
  return <ChevronDown className="ui-select-chevron" size={16} aria-hidden="true" focusable="false" />;
}

export function Select({ wrapperClassName, ...rest }: SelectProps) {
  return (
    <span className={classNames('ui-select', wrapperClassName)}>
      <SelectControl {...rest} />
      <SelectChevron />
    </span>
  );
}

export interface SelectTriggerProps extends ComponentProps<'button'> {
  readonly className?: string;
}

/** Looks like a select and opens a list of the component's own. */
export function SelectTrigger({ className, children, ...rest }: SelectTriggerProps) {
  return (
    <button type="button" {...rest} className={classNames('ui-select-control ui-select-trigger', className)}>
      {children}
      <SelectChevron />
    </button>
  );
}
