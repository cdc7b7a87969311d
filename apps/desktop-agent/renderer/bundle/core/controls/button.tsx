import type { ComponentProps } from 'preact';
import { classNames } from './class-names.ts';

export type ButtonVariant = 'primary' | 'soft' | 'secondary' | 'quiet' | 'danger' | 'suggestion' | 'tab';

export interface ButtonProps extends Omit<ComponentProps<'button'>, 'size'> {
  readonly variant?: ButtonVariant | (string & {});
  readonly size?: 'compact';
  readonly className?: string;
}

export function Button({ variant = 'secondary', size, className, ...rest }: ButtonProps) {
  const classes = classNames(
    'ui-button',
    `ui-button--${variant}`,
    size === 'compact' && 'ui-button--compact',
    className,
  );
  return <button {...rest} className={classes} />;
}
