import { type ComponentProps, h } from 'preact';

export interface DialogInputProps extends Omit<ComponentProps<'textarea'>, 'type'> {
  readonly type?: string;
  readonly accept?: string;
  readonly onEnter: () => void;
}

/**
 * One line to fill in, of whatever type the question asks for. `lines` keeps those that are pasted, and grows with
 * them.
 */
export function DialogInput({ type = 'text', onEnter, ...rest }: DialogInputProps) {
  function onKeyDown(event: KeyboardEvent): void {
    if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return;
    event.preventDefault();
    onEnter();
  }
  const shared = { className: 'ui-field', autocomplete: 'off', ...rest, onKeyDown };
  return type === 'lines' ? h('textarea', { ...shared, rows: 1 }) : h('input', { ...shared, type });
}
