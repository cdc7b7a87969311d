import type { SharedKeys } from '../internals.ts';
import type {
  KeyRule,
  MenuItem,
  Menus,
  PopupOptions,
  Screens,
  ShellWindow,
  Submenu,
} from '../types/index.ts';
import { describeAccelerator, type ParsedAccelerator, parseAccelerator } from './accelerators.ts';
import { type ShownItem, showMenu } from './panels/menu.in-page.ts';
import type { Panels } from './panels/panels.ts';

export interface MenuParts {
  readonly panels: Panels;
  readonly keys: SharedKeys;
  readonly screens: Screens;
}

/** The key that opens the application's menu, since no window has a bar for it. */
const MENU_KEY: ParsedAccelerator = { key: 'F10', control: false, alt: false, shift: false, meta: false };

export function createMenus({ panels, keys, screens }: MenuParts): Menus {
  async function popup(items: readonly MenuItem[], options: PopupOptions): Promise<boolean> {
    const { byKey = false } = options;
    const at = options.at ?? (await pointerIn(options.window));
    const shown = items.map(describe);
    const led = Promise.withResolvers<unknown>();
    const place = await panels.show(options, (page, id) => page.call(showMenu, id, shown, at, byKey), {
      leadsOn: (chosen) => (isLeading(findItem(items, chosen)) ? led.promise : undefined),
    });
    const item = place && findItem(items, place);
    if (item?.kind !== 'command') return false;
    led.resolve(item.choose?.(options.window));
    return true;
  }

  async function pointerIn(window: ShellWindow) {
    const { x, y } = await screens.pointer();
    const { contentBounds } = window.state;
    return { x: x - contentBounds.x, y: y - contentBounds.y };
  }

  async function setApplicationMenu(menus: readonly Submenu[]): Promise<void> {
    const open = (window: ShellWindow | undefined) => {
      if (window) void popup(menus, { window, at: { x: 0, y: 0 }, byKey: true });
    };
    const bound = [...commandsWithKeys(menus), { keys: MENU_KEY, choose: open }];
    const rules = bound.map(({ keys: wanted }): KeyRule => ({ ...wanted, take: 'after-page' }));
    await keys.setRules(rules, (press, window) => {
      const pressed = bound.find(
        ({ keys: wanted }) =>
          wanted.key.toLowerCase() === press.key.toLowerCase() &&
          wanted.control === press.control &&
          wanted.alt === press.alt &&
          wanted.shift === press.shift &&
          wanted.meta === press.meta,
      );
      pressed?.choose(window);
    });
  }

  return Object.freeze({ popup, setApplicationMenu });
}

/**
 * An item as the page draws it. A hidden one is null and keeps its place, so that the place that is answered means the
 * same on both sides.
 */
function describe(item: MenuItem): ShownItem | null {
  if (item.kind === 'separator') return item;
  if (item.hidden) return null;
  if (item.kind === 'submenu') return { kind: 'submenu', label: item.label, items: item.items.map(describe) };
  return {
    kind: 'command',
    label: item.label,
    keys: item.accelerator ? describeAccelerator(item.accelerator) : '',
    enabled: typeof item.enabled === 'function' ? item.enabled() : (item.enabled ?? true),
    checked: item.checked ?? false,
  };
}

function findItem(
  items: readonly MenuItem[],
  [index = -1, ...rest]: readonly number[],
): MenuItem | undefined {
  const item = items[index];
  return rest.length > 0 && item?.kind === 'submenu' ? findItem(item.items, rest) : item;
}

const isLeading = (item: MenuItem | undefined) => item?.kind === 'command' && item.leadsAway === true;

interface BoundCommand {
  readonly keys: ParsedAccelerator;
  readonly choose: (window: ShellWindow | undefined) => unknown;
}

function commandsWithKeys(items: readonly MenuItem[]): readonly BoundCommand[] {
  return items.flatMap((item): readonly BoundCommand[] => {
    if (item.kind === 'submenu') return item.hidden ? [] : commandsWithKeys(item.items);
    if (item.kind === 'separator' || !item.accelerator || item.acceleratorIsHint) return [];
    const keys = parseAccelerator(item.accelerator);
    const { enabled = true, choose } = item;
    return keys && enabled && choose ? [{ keys, choose }] : [];
  });
}
