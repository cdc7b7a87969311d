import { networkInterfaces } from 'node:os';
import { createEmitter } from '../engine/emitter.ts';
import { unsupported } from '../engine/errors.ts';
import type { Internals } from '../internals.ts';
import type { GlobalShortcuts, LoginItem, System, SystemEvents, Tray } from '../types/index.ts';
import { usesX11 } from '../x11/client.ts';
import { createGlobalKeys } from '../x11/global-keys.ts';
import { launchCommand } from './desktop-entry.ts';
import { createLoginItem } from './login-item.ts';
import { createMacLoginItem } from './mac-login-item.ts';
import { readMemory } from './memory.ts';
import { createOpeners } from './openers.ts';
import { applicationNameFor } from './scheme-handlers.ts';
import { watchSession } from './session-signals.ts';
import { createTray } from './tray/tray.ts';
import { createWindowsLoginItem } from './windows-login-item.ts';

const LOOK_EVERY_MS = 2_000;

const LOGIN_ITEMS: Partial<Record<NodeJS.Platform, (name: string) => LoginItem>> = {
  darwin: (name) => createMacLoginItem(name, launchCommand()),
  win32: (name) => createWindowsLoginItem(name, launchCommand()),
};
const NO_SHORTCUTS: GlobalShortcuts = Object.freeze({
  register: async () => unsupported('This desktop gives no keys to one program alone.'),
  clear: async () => {},
});
const NO_TRAY: Tray = Object.freeze({ show: async () => unsupported('There is no display.') });

export function createSystem({ engine, options, framePages }: Internals): System {
  const events = createEmitter<SystemEvents>();
  let watching = false;

  /** Begins with the first listener, so that nobody pays for what nobody hears. */
  function watch(): void {
    if (watching) return;
    watching = true;
    let online = isOnline();
    setInterval(() => {
      if (online === isOnline()) return;
      online = !online;
      events.emit('online', online);
    }, LOOK_EVERY_MS).unref();
    if (process.platform === 'linux' && !options.headless)
      watchSession((signal) => events.emit(signal, undefined));
  }

  return Object.freeze<System>({
    get online() {
      return isOnline();
    },
    on(name, listener) {
      watch();
      return events.on(name, listener);
    },
    ...createOpeners(),
    applicationNameFor,
    loginItem: (LOGIN_ITEMS[process.platform] ?? createLoginItem)(options.name),
    shortcuts: !options.headless && usesX11() ? createGlobalKeys() : NO_SHORTCUTS,
    tray: options.headless ? NO_TRAY : createTray(options.name, framePages),
    memory: () => readMemory(engine),
    isIdle: async () => framePages.any().call(readIdleState),
  });
}

/** Runs in a window's own page. A minute is the shortest time that the engine can tell. */
async function readIdleState(): Promise<boolean> {
  interface Detector {
    readonly userState: 'active' | 'idle' | null;
    start(options: { threshold: number }): Promise<void>;
  }
  const scope = globalThis as unknown as { IdleDetector: new () => Detector; idleDetector?: Detector };
  if (!scope.idleDetector) {
    const detector = new scope.IdleDetector();
    await detector.start({ threshold: 60_000 });
    scope.idleDetector = detector;
  }
  return scope.idleDetector.userState === 'idle';
}

/** Whether a cable or a radio link is there. Whether it leads anywhere shows only when something is asked. */
function isOnline(): boolean {
  return Object.values(networkInterfaces()).some((addresses) => addresses?.some(({ internal }) => !internal));
}
