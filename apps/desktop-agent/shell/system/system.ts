import { networkInterfaces } from 'node:os';
import { createEmitter } from '../engine/emitter.ts';
import type { Internals } from '../internals.ts';
import type { Outcome, System, SystemEvents } from '../types/index.ts';
import { createLoginItem } from './login-item.ts';
import { readMemory } from './memory.ts';
import { createOpeners } from './openers.ts';
import { applicationNameFor } from './scheme-handlers.ts';
import { watchSession } from './session-signals.ts';

const LOOK_EVERY_MS = 2_000;

export function createSystem({ engine, options }: Internals): System {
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
    loginItem: createLoginItem(options.name),
    shortcuts: Object.freeze({
      register: async () => unsupported('The engine cannot take keys from other programs.'),
      clear: async () => {},
    }),
    tray: Object.freeze({
      show: async () => unsupported('The engine has no place in the system tray.'),
    }),
    memory: () => readMemory(engine),
  });
}

/** A cable or a radio link is there; whether it leads anywhere shows only when something is asked. */
function isOnline(): boolean {
  return Object.values(networkInterfaces()).some((addresses) => addresses?.some(({ internal }) => !internal));
}

function unsupported(message: string): Outcome<never> {
  return { ok: false, code: 'unsupported', message };
}
