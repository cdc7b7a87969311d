import type { Application, ApplicationEvents, Off } from '../types/index.ts';
import { createEmitter, type OwnedEmitter } from './emitter.ts';
import type { Engine } from './engine.ts';

export interface OwnedApplication {
  readonly application: Application;
  readonly events: OwnedEmitter<ApplicationEvents>;
}

type Guard = () => 'quit' | 'hold' | Promise<'quit' | 'hold'>;

export function createApplication(
  engine: Engine,
  /** Waited for before the first window, beside the engine. */
  screensFound: () => Promise<unknown>,
): OwnedApplication {
  const events = createEmitter<ApplicationEvents>();
  const guards = new Set<Guard>();

  engine.onLost((loss) => events.emit('engine-lost', loss));

  async function quit(): Promise<boolean> {
    for (const guard of [...guards]) if ((await ask(guard)) === 'hold') return false;
    await engine.close();
    events.emit('quit', undefined);
    return true;
  }

  const application: Application = Object.freeze({
    get engine() {
      return engine.info;
    },
    async start() {
      await Promise.all([engine.start(), screensFound()]);
    },
    quit,
    guardQuit(guard: Guard): Off {
      guards.add(guard);
      return () => void guards.delete(guard);
    },
    on: events.on,
  });
  return { application, events };
}

/** Asks a guard whether the application may quit. A guard that fails has nothing left to finish. */
async function ask(guard: Guard): Promise<'quit' | 'hold'> {
  try {
    return await guard();
  } catch (error) {
    console.error('[Orvanta] A quit guard failed:', error);
    return 'quit';
  }
}
