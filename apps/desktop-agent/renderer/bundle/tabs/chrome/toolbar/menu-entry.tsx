import type { LucideIcon } from 'lucide-preact';
import type { ComponentProps } from 'preact';

export interface MenuEntryProps extends Omit<ComponentProps<'button'>, 'children' | 'icon'> {
  readonly icon?: LucideIcon;
  readonly text: string;
  readonly shortcut?: string;
}

/** One line of a toolbar's menu. */
export function MenuEntry({ icon: Icon, text, shortcut, ...rest }: MenuEntryProps) {
  return (
    <button type="button" role="menuitem" className="ui-menu-item" tabIndex={-1} {...rest}>
      {Icon && <Icon size={16} aria-hidden="true" />}
      <span className="browser-action-label">{text}</span>
      {shortcut && <span className="browser-menu-shortcut">{shortcut}</span>}
    </button>
  );
}
