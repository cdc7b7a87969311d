import type { DefinedInterface, Variant } from 'dbus-native';
import type { MenuItem } from '../../types/index.ts';
import { parseAccelerator } from '../accelerators.ts';

type DBus = typeof import('dbus-native');

export const MENU_PATH = '/Menu';
const INTERFACE = 'com.canonical.dbusmenu';
const ROOT = 0;

type Properties = Readonly<Record<string, Variant>>;
type Layout = readonly [id: number, properties: Properties, children: readonly Variant[]];

interface Entry {
  readonly item: MenuItem | undefined;
  readonly children: readonly number[];
}

interface MenuEvent {
  readonly id: number;
  readonly type: string;
}

/** The icon's menu, as desktops ask for it. They draw it themselves, and tell what was chosen. */
export function createTrayMenu(dbus: DBus, first: readonly MenuItem[]) {
  let entries = new Map<number, Entry>();
  let revision = 0;
  let lastId = ROOT;

  /**
   * Builds the menu's items. Items get new numbers each time, so that a late click on an old menu chooses
   * nothing else.
   */
  function build(items: readonly MenuItem[]): void {
    entries = new Map();
    const add = (item: MenuItem): number => {
      const id = ++lastId;
      entries.set(id, { item, children: item.kind === 'submenu' ? shown(item.items).map(add) : [] });
      return id;
    };
    entries.set(ROOT, { item: undefined, children: shown(items).map(add) });
    revision++;
  }
  build(first);

  function propertiesOf({ item }: Entry): Properties {
    const text = (value: string) => new dbus.Variant('s', value);
    if (!item) return { 'children-display': text('submenu') };
    if (item.kind === 'separator') return { type: text('separator') };
    // A single underline would mark a key of the menu.
    const label = { label: text(item.label.replaceAll('_', '__')) };
    if (item.kind === 'submenu') return { ...label, 'children-display': text('submenu') };
    return {
      ...label,
      enabled: new dbus.Variant('b', item.enabled ?? true),
      ...(item.checked !== undefined && {
        'toggle-type': text('checkmark'),
        'toggle-state': new dbus.Variant('i', item.checked ? 1 : 0),
      }),
      ...(item.accelerator && { shortcut: new dbus.Variant('aas', [keysOf(item.accelerator)]) }),
    };
  }

  function layoutOf(id: number, depth: number): Layout {
    const entry = entries.get(id) ?? { item: undefined, children: [] };
    const children = depth === 0 ? [] : entry.children;
    return [
      id,
      propertiesOf(entry),
      children.map((child) => new dbus.Variant('(ia{sv}av)', layoutOf(child, depth - 1))),
    ];
  }

  function hear({ id, type }: MenuEvent): void {
    const item = entries.get(id)?.item;
    if (type === 'clicked' && item?.kind === 'command' && item.enabled !== false) item.choose?.(undefined);
  }

  const definition: DefinedInterface = dbus.defineInterface({
    name: INTERFACE,
    properties: {
      Version: { type: 'u', access: 'read', get: () => 3 },
      TextDirection: { type: 's', access: 'read', get: () => 'ltr' },
      Status: { type: 's', access: 'read', get: () => 'normal' },
      IconThemePath: { type: 'as', access: 'read', get: () => [] },
    },
    methods: {
      GetLayout: {
        in: { parent: 'i', depth: 'i', names: 'as' },
        out: { revision: 'u', layout: '(ia{sv}av)' },
        handler: ({ parent, depth }) => ({ revision, layout: layoutOf(parent, depth) }),
      },
      GetGroupProperties: {
        in: { ids: 'ai', names: 'as' },
        out: { properties: 'a(ia{sv})' },
        handler: ({ ids }: { ids: readonly number[] }) =>
          (ids.length > 0 ? ids : [...entries.keys()]).flatMap((id) => {
            const entry = entries.get(id);
            return entry ? [[id, propertiesOf(entry)]] : [];
          }),
      },
      GetProperty: {
        in: { id: 'i', name: 's' },
        out: { value: 'v' },
        handler({ id, name }) {
          const entry = entries.get(id);
          return (entry && propertiesOf(entry)[name]) ?? new dbus.Variant('s', '');
        },
      },
      Event: {
        in: { id: 'i', type: 's', data: 'v', time: 'u' },
        handler: (event: MenuEvent) => hear(event),
      },
      EventGroup: {
        in: { events: 'a(isvu)' },
        out: { unknown: 'ai' },
        handler({ events }: { events: readonly (readonly [number, string])[] }) {
          for (const [id, type] of events) hear({ id, type });
          return events.map(([id]) => id).filter((id) => !entries.has(id));
        },
      },
      AboutToShow: { in: { id: 'i' }, out: { changed: 'b' }, handler: () => false },
      AboutToShowGroup: {
        in: { ids: 'ai' },
        out: { changed: 'ai', unknown: 'ai' },
        handler: () => ({ changed: [], unknown: [] }),
      },
    },
    signals: { LayoutUpdated: { args: { revision: 'u', parent: 'i' } } },
  });

  return Object.freeze({
    definition,
    replace(items: readonly MenuItem[]) {
      build(items);
      definition.emit.LayoutUpdated?.(revision, ROOT);
    },
  });
}

function shown(items: readonly MenuItem[]): readonly MenuItem[] {
  return items.filter((item) => item.kind === 'separator' || !item.hidden);
}

function keysOf(accelerator: string): readonly string[] {
  const keys = parseAccelerator(accelerator);
  if (!keys) return [];
  const names = [keys.control && 'Control', keys.alt && 'Alt', keys.shift && 'Shift', keys.meta && 'Super'];
  return [...names.filter((name) => name !== false), keys.key === ' ' ? 'space' : keys.key];
}
