import { spawn } from 'node:child_process';
import { once } from 'node:events';
import dbus, { type DBusProxy } from 'dbus-native';
import { expect, onTestFinished, test, vi } from 'vitest';

import { hasPrograms } from '../../../../../tests/peers/programs.ts';
import type { Internals } from '../../internals.ts';
import type { MenuItem } from '../../types/index.ts';
import { createTray } from './tray.ts';

const hasBus = hasPrograms('dbus-daemon');
const framePages = {
  any: () => ({
    call: async () => ({ width: 1, height: 1, argb: Buffer.from([255, 1, 2, 3]).toString('base64') }),
  }),
} as unknown as Internals['framePages'];
const icon = new Uint8Array();

async function openBus(): Promise<void> {
  const daemon = spawn('dbus-daemon', ['--session', '--nofork', '--print-address'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  onTestFinished(() => void daemon.kill());
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', String(await once(daemon.stdout, 'data')).trim());
  onTestFinished(() => void vi.unstubAllEnvs());
}

/** What a desktop's panel does: it hears of icons, and reads and presses their menus. */
async function openPanel() {
  const bus = dbus.sessionBus();
  onTestFinished(() => bus.close());
  const items = Promise.withResolvers<string>();
  const watcher = dbus.defineInterface({
    name: 'org.kde.StatusNotifierWatcher',
    methods: {
      RegisterStatusNotifierItem: { in: { name: 's' }, handler: ({ name }) => items.resolve(name) },
    },
  });
  await bus.export('/StatusNotifierWatcher', watcher);
  await bus.ownName('org.kde.StatusNotifierWatcher');
  return { bus, registered: items.promise };
}

async function readMenu(menu: DBusProxy) {
  const [, [, , children]] = await menu.GetLayout(0, -1, []);
  return children.map((child: unknown) => {
    const [id, properties] = dbus.toPlain<[number, Record<string, unknown>]>(dbus.variantValue(child));
    return { id, ...properties };
  });
}

test.skipIf(!hasBus)('an icon is in the tray with a menu that changes, and whose items act', async () => {
  await openBus();
  const { bus, registered } = await openPanel();
  const chosen = vi.fn();
  const item = (label: string, more = {}): MenuItem => ({
    kind: 'command',
    label,
    choose: () => chosen(label),
    ...more,
  });
  const shown = await createTray('Orvanta', framePages).show({
    icon,
    tooltip: 'Ready',
    menu: [
      item('Ask', { accelerator: 'Control+Alt+Space' }),
      { kind: 'separator' },
      item('Off', { enabled: false }),
    ],
  });
  if (!shown.ok) throw new Error(shown.message);

  const name = await registered;
  const tray = await bus.proxy(name, '/StatusNotifierItem');
  const menu = await bus.proxy(name, await tray.$props.Menu);
  expect(dbus.toPlain(await tray.$props.ToolTip)).toEqual(['', [], 'Ready', '']);
  const before = await readMenu(menu);
  expect(before).toMatchObject([
    { label: 'Ask', shortcut: [['Control', 'Alt', 'space']] },
    { type: 'separator' },
    { label: 'Off', enabled: false },
  ]);
  for (const { id } of before) await menu.Event(id, 'clicked', new dbus.Variant('s', ''), 0);
  expect(chosen.mock.calls).toEqual([['Ask']]);

  await shown.value.update({ menu: [item('Listen', { checked: true })] });
  const after = await readMenu(menu);
  expect(after).toMatchObject([{ label: 'Listen', 'toggle-type': 'checkmark', 'toggle-state': 1 }]);
  const unknown = await menu.EventGroup([[before[0].id, 'clicked', new dbus.Variant('s', ''), 0]]);
  expect([unknown, chosen.mock.calls.length]).toEqual([[before[0].id], 1]);

  await shown.value.remove();
  await expect.poll(() => bus.nameHasOwner(name)).toBe(false);
});

test.skipIf(!hasBus)('a desktop without a tray says so', async () => {
  await openBus();
  const options = { icon, tooltip: '', menu: [] };
  expect(await createTray('Orvanta', framePages).show(options)).toMatchObject({ code: 'unsupported' });
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', 'unix:path=/nowhere');
  expect(await createTray('Orvanta', framePages).show(options)).toMatchObject({ code: 'unsupported' });
});
