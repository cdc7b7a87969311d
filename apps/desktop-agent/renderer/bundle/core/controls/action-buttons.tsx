import type { ComponentChildren } from 'preact';
import { Button, type ButtonProps } from './button.tsx';

export interface ActionButton extends Omit<ButtonProps, 'label' | 'variant' | 'children'> {
  readonly label: ComponentChildren;
}

export interface ActionButtonsProps {
  readonly primary?: ActionButton | null;
  readonly secondary?: ActionButton | null;
  /** "danger" warns that the primary action cannot be taken back. */
  readonly tone?: 'danger';
  readonly size?: ButtonProps['size'];
  readonly as?: 'div' | 'footer' | 'section' | 'span';
  readonly className?: string;
  readonly children?: ComponentChildren;
}

/** The row that ends a card or dialog: what the user may do, the main action last. */
export function ActionButtons(props: ActionButtonsProps) {
  const { primary, secondary, tone, size, as: Container = 'div', className, children } = props;
  const primaryVariant = tone === 'danger' ? 'danger' : 'primary';
  return (
    <Container className={className}>
      {children}
      {secondary && action({ ...secondary, type: 'button' }, 'secondary', size)}
      {primary && action({ type: 'button', ...primary }, primaryVariant, size)}
    </Container>
  );
}

function action({ label, className, ...rest }: ActionButton, variant: string, size: ButtonProps['size']) {
  return (
    <Button size={size} {...rest} variant={variant} className={ownClasses(className, variant)}>
      {label}
    </Button>
  );
}

/** The caller's classes without those that would change what the button means. */
function ownClasses(classes = '', variant: string): string {
  const foreign = new Set(variant === 'secondary' ? ['primary', 'is-primary', 'is-danger'] : ['is-danger']);
  if (variant === 'danger') foreign.clear();
  return classes
    .split(/\s+/)
    .filter((name) => name && !name.startsWith('ui-button--') && !foreign.has(name))
    .join(' ');
}
