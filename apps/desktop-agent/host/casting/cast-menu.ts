// The system's own menu for casting, for whoever has no panel.
import type { CastChoice, CastDevice, CastSource, CastSources, CastState } from '#shared/casting/contract.ts';
import type { MenuItem } from '#shell/types/index.ts';

export interface CastMenu {
  readonly state: CastState;
  readonly tabAvailable: boolean;
  readonly sources: CastSources;
  readonly devices: readonly CastDevice[];
  /** Why there may be none. */
  readonly deviceHint?: string | undefined;
  readonly screenAccess: string;
  readonly selected: CastChoice;
  readonly onSourceSelect: (choice: CastChoice) => void;
  readonly onSelect: (choice: CastChoice & { readonly device: CastDevice }) => void;
  readonly onStop: () => void;
  readonly onScreenAccessHelp: () => void;
  readonly onDeviceHelp: () => void;
}

export function buildCastMenuTemplate(menu: CastMenu): MenuItem[] {
  const { state, devices, selected, deviceHint } = menu;
  const items: MenuItem[] = [];
  if (state.casting) {
    const target = state.device ? ['to', state.device] : [];
    items.push(
      note(['Casting', state.label, ...target].join(' ')),
      { kind: 'command', label: 'Stop casting', choose: menu.onStop },
      SEPARATOR,
    );
  }
  const enabled = isAvailable(menu);
  const receivers: MenuItem[] = devices.map(({ id, name }) => ({
    kind: 'command',
    label: name,
    enabled,
    choose: () => menu.onSelect({ ...selected, device: { id, name } }),
  }));
  const none: MenuItem = deviceHint
    ? { kind: 'command', label: deviceHint, choose: menu.onDeviceHelp }
    : note('No devices found');
  return [
    ...items,
    note('Cast to'),
    ...(receivers.length > 0 ? receivers : [none]),
    SEPARATOR,
    { kind: 'submenu', label: 'Sources', items: sourceChoices(menu) },
  ];
}

const SEPARATOR: MenuItem = Object.freeze({ kind: 'separator' });
const note = (label: string): MenuItem => ({ kind: 'command', label, enabled: false });

/**
 * Whether something can be cast now. A screen or window that has gone stays chosen, and nothing can be cast
 * until the person chooses again.
 */
function isAvailable({ selected, tabAvailable, screenAccess, sources }: CastMenu): boolean {
  if (selected.kind === 'tab') return tabAvailable;
  const listed = selected.kind === 'screen' ? sources.screens : sources.windows;
  return screenAccess !== 'denied' && listed.some(({ id }) => id === selected.sourceId);
}

/** The items for choosing what is cast, which only change what the next receiver gets. */
function sourceChoices({ selected, tabAvailable, screenAccess, sources, ...menu }: CastMenu): MenuItem[] {
  const choice = (label: string, kind: CastChoice['kind'], sourceId?: string, enabled = true): MenuItem => ({
    kind: 'command',
    label,
    enabled,
    checked: selected.kind === kind && selected.sourceId === sourceId,
    choose: () => menu.onSourceSelect({ kind, sourceId }),
  });
  const tab = choice('Cast tab', 'tab', undefined, tabAvailable);
  if (screenAccess === 'denied')
    return [tab, { kind: 'command', label: 'Allow screen recording…', choose: menu.onScreenAccessHelp }];

  const several = (label: string, kind: CastChoice['kind'], listed: readonly CastSource[]): MenuItem => {
    const items = listed.map(({ id, name }) => choice(name || 'Untitled', kind, id));
    return items.length > 0 ? { kind: 'submenu', label, items } : note(label);
  };
  const [screen, ...others] = sources.screens;
  return [
    tab,
    screen && others.length === 0
      ? choice('Cast screen', 'screen', screen.id)
      : several('Cast screen', 'screen', sources.screens),
    several('Cast window', 'window', sources.windows),
  ];
}
