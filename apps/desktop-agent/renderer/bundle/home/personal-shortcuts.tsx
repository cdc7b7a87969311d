import { LayoutGrid, Plug } from 'lucide-preact';
import { useEffect, useState } from 'preact/hooks';
import type { HomeShortcut } from '#shared/home/contract.ts';
import type { PersonalShortcutsFeature } from '../../contracts/home/spaces.ts';
import { Button } from '../core/controls/button.tsx';
import { createObservableStore, useObservableStore } from '../core/observable-store.ts';
import { Popover } from '../core/popover/popover.tsx';

const store = createObservableStore<{
  readonly shortcuts: readonly HomeShortcut[] | null;
  readonly handlers?: Parameters<PersonalShortcutsFeature['configure']>[0];
}>({ shortcuts: null });

export const personalShortcuts: PersonalShortcutsFeature = {
  configure: (handlers) => void store.patch({ handlers }),
  render: (shortcuts) => void store.patch({ shortcuts }),
};

/** A menu of the sites that Home suggests, and the way to the connections. */
export function ConnectedAppsMenu() {
  const { shortcuts, handlers } = useObservableStore(store);
  const [isOpen, setOpen] = useState(false);
  useEffect(() => setOpen(false), [!shortcuts?.length]);
  if (!shortcuts?.length) return null;

  return (
    <fieldset id="personal-shortcuts" aria-label="Personal shortcuts">
      <Button
        type="button"
        id="personal-shortcuts-toggle"
        variant="tab"
        size="compact"
        aria-haspopup="menu"
        aria-expanded={isOpen}
        data-shortcut-more
        title="Suggested sites and connected apps"
        onClick={() => setOpen(!isOpen)}
      >
        <LayoutGrid size={14} aria-hidden="true" />
        <span className="top-toolbar-name">Connected</span>
      </Button>
      {isOpen && (
        <Popover
          open
          id="personal-shortcuts-menu"
          role="menu"
          aria-label="Personal shortcuts"
          anchor="personal-shortcuts-toggle"
          placement="bottom-end"
          onShown={() => document.querySelector<HTMLElement>('#personal-shortcuts-menu button')?.focus()}
          onDismiss={() => setOpen(false)}
          onClick={() => setOpen(false)}
        >
          {shortcuts.map(({ url, label, title }) => (
            <button
              key={url}
              type="button"
              role="menuitem"
              className="ui-menu-item"
              onClick={() => handlers?.onOpenShortcut(url)}
            >
              {label || title}
            </button>
          ))}
          <hr className="ui-menu-separator" />
          <button
            type="button"
            role="menuitem"
            className="ui-menu-item"
            data-manage-connections
            onClick={() => handlers?.onManageConnections()}
          >
            <Plug size={16} aria-hidden="true" />
            Manage connections
          </button>
        </Popover>
      )}
    </fieldset>
  );
}
