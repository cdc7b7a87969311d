import type { DefinedInterface, MessageBus } from 'dbus-native';
import { unsupported } from '../../engine/errors.ts';
import type { FramePages } from '../../internals.ts';
import type { Outcome, Tray, TrayIcon, TrayOptions } from '../../types/index.ts';
import { type IconPixels, readIconPixels } from './icon-pixels.in-page.ts';
import { createTrayMenu, MENU_PATH } from './tray-menu.ts';

type DBus = typeof import('dbus-native');

const WATCHER = 'org.kde.StatusNotifierWatcher';
const ITEM = 'org.kde.StatusNotifierItem';
const ITEM_PATH = '/StatusNotifierItem';
const ICON_SIZE = 24;

/** The tray of a Linux desktop. The package for the session's message bus is loaded with the first icon. */
export function createTray(name: string, framePages: FramePages): Tray {
  let icons = 0;

  async function show(options: TrayOptions): Promise<Outcome<TrayIcon>> {
    if (process.platform !== 'linux' || !process.env.DBUS_SESSION_BUS_ADDRESS)
      return unsupported('This desktop has no tray that the application can reach.');
    const { default: dbus } = await import('dbus-native');
    const bus = dbus.sessionBus();
    const lost = new Promise<never>((_, reject) => bus.connection.on('error', reject));
    // Later there is nobody to tell: the icon goes with the bus.
    lost.catch(() => {});
    try {
      const icon = createTrayIcon({ dbus, bus, name, framePages }, options);
      await Promise.race([lost, icon.appear(`${ITEM}-${process.pid}-${++icons}`)]);
      return { ok: true, value: icon.icon };
    } catch {
      bus.close().catch(() => {});
      return unsupported('This desktop shows no tray.');
    }
  }

  return Object.freeze({ show });
}

interface IconParts {
  readonly dbus: DBus;
  readonly bus: MessageBus;
  readonly name: string;
  readonly framePages: FramePages;
}

function createTrayIcon({ dbus, bus, name, framePages }: IconParts, options: TrayOptions) {
  let { tooltip } = options;
  let pixels: IconPixels = { width: 0, height: 0, argb: '' };
  const menu = createTrayMenu(dbus, options.menu);
  const pixmaps = () => [[pixels.width, pixels.height, Buffer.from(pixels.argb, 'base64')]];
  const read = (type: string, get: () => unknown) => ({ type, access: 'read' as const, get });
  const ignore = (...args: readonly string[]) => ({
    in: Object.fromEntries(args.map((type, index) => [`argument${index}`, type])),
    handler: () => undefined,
  });

  const item: DefinedInterface = dbus.defineInterface({
    name: ITEM,
    properties: {
      Category: read('s', () => 'ApplicationStatus'),
      Id: read('s', () => name),
      Title: read('s', () => name),
      Status: read('s', () => 'Active'),
      WindowId: read('i', () => 0),
      IconName: read('s', () => ''),
      IconPixmap: read('a(iiay)', pixmaps),
      ToolTip: read('(sa(iiay)ss)', () => ['', [], tooltip, '']),
      ItemIsMenu: read('b', () => true),
      Menu: read('o', () => MENU_PATH),
    },
    // The desktop opens the menu by itself.
    methods: {
      Activate: ignore('i', 'i'),
      SecondaryActivate: ignore('i', 'i'),
      ContextMenu: ignore('i', 'i'),
      Scroll: ignore('i', 's'),
    },
    signals: { NewIcon: {}, NewToolTip: {} },
  });

  async function setIcon(png: Uint8Array): Promise<void> {
    pixels = await framePages.any().call(readIconPixels, Buffer.from(png).toString('base64'), ICON_SIZE);
  }

  async function appear(busName: string): Promise<void> {
    await setIcon(options.icon);
    await bus.export(ITEM_PATH, item);
    await bus.export(MENU_PATH, menu.definition);
    await bus.ownName(busName);
    const register = () =>
      bus.invoke({
        destination: WATCHER,
        path: '/StatusNotifierWatcher',
        interface: WATCHER,
        member: 'RegisterStatusNotifierItem',
        signature: 's',
        body: [busName],
      });
    await register();
    // A panel that starts again knows nothing of the icons it had.
    const rule = `type='signal',interface='org.freedesktop.DBus',member='NameOwnerChanged',arg0='${WATCHER}'`;
    await bus.watch(rule);
    const ownerChanged = bus.mangle('/org/freedesktop/DBus', 'org.freedesktop.DBus', 'NameOwnerChanged');
    bus.signals.on(ownerChanged, ([, , owner]: readonly string[]) => {
      if (owner) register().catch(() => {});
    });
  }

  const icon: TrayIcon = Object.freeze({
    async update(change: Partial<TrayOptions>) {
      if (change.icon) {
        await setIcon(change.icon);
        item.emit.NewIcon?.();
      }
      if (change.tooltip !== undefined && change.tooltip !== tooltip) {
        tooltip = change.tooltip;
        item.emit.NewToolTip?.();
      }
      if (change.menu) menu.replace(change.menu);
    },
    // The desktop takes the icon away with its owner.
    remove: () => bus.close(),
  });
  return { icon, appear };
}
