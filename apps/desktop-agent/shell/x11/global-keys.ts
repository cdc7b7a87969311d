import type { XEvent } from 'x11';
import { unsupported } from '../engine/errors.ts';
import { type ParsedAccelerator, parseAccelerator } from '../system/accelerators.ts';
import type { GlobalShortcuts, Off, Outcome } from '../types/index.ts';
import { answerTo, connectToDisplay, type DisplayServer, keycodeOf } from './client.ts';

const SHIFT = 1;
const CONTROL = 4;
const ALT = 8;
const META = 64;
/**
 * The states of caps lock and num lock in which a key is asked for: to the server each makes another
 * combination.
 */
const LOCKS = [0, 2, 16, 18];
const FIRST_FUNCTION_KEY = 0xff_be;

interface Taken {
  readonly keycode: number;
  readonly modifiers: number;
  readonly pressed: () => void;
}

/** Takes keys from all other programs of the display. */
export function createGlobalKeys(): GlobalShortcuts {
  const taken = new Set<Taken>();
  let connected: Promise<DisplayServer> | undefined;
  let releasedAt = -1;

  async function connect(): Promise<DisplayServer> {
    const server = await connectToDisplay();
    server.client.on('error', () => {});
    server.client.on('event', hear);
    return server;
  }

  function hear({ name, keycode, buttons, time }: XEvent): void {
    if (name === 'KeyRelease') releasedAt = time;
    // A key that is held is let go and pressed again by the server, in the same moment.
    if (name !== 'KeyPress' || time === releasedAt) return;
    const modifiers = buttons & (SHIFT | CONTROL | ALT | META);
    for (const one of taken) if (one.keycode === keycode && one.modifiers === modifiers) one.pressed();
  }

  async function register(accelerator: string, pressed: () => void): Promise<Outcome<Off>> {
    const keys = parseAccelerator(accelerator);
    const symbol = keys && keySymbol(keys.key);
    if (!keys || symbol === undefined) return unsupported(`No key is called ${accelerator}.`);
    connected ??= connect();
    const server = await connected.catch(() => undefined);
    if (!server) {
      connected = undefined;
      return { ok: false, code: 'unavailable', message: 'The display does not answer.' };
    }
    const keycode = await keycodeOf(server, symbol);
    if (keycode === undefined) return unsupported(`This keyboard has no ${accelerator}.`);
    const one: Taken = { keycode, modifiers: modifiersOf(keys), pressed };
    const free = () => {
      if (!taken.delete(one)) return;
      for (const lock of LOCKS) server.client.UngrabKey(server.root, keycode, one.modifiers | lock);
    };
    taken.add(one);
    try {
      for (const lock of LOCKS)
        await answerTo((done) =>
          server.client.GrabKey(server.root, 0, one.modifiers | lock, keycode, 1, 1, done),
        );
      return { ok: true, value: free };
    } catch {
      free();
      return { ok: false, code: 'unavailable', message: `Another program uses ${accelerator}.` };
    }
  }

  async function clear(): Promise<void> {
    taken.clear();
    const server = await connected?.catch(() => undefined);
    connected = undefined;
    // The server frees the keys of whoever leaves.
    server?.client.terminate();
  }

  return Object.freeze({ register, clear });
}

function modifiersOf({ shift, control, alt, meta }: ParsedAccelerator): number {
  return (shift ? SHIFT : 0) | (control ? CONTROL : 0) | (alt ? ALT : 0) | (meta ? META : 0);
}

/** What the display server calls the key; only characters and function keys are ever asked for. */
function keySymbol(key: string): number | undefined {
  if (key.length === 1) return key.toLowerCase().charCodeAt(0);
  const functionKey = /^F(\d+)$/.exec(key);
  return functionKey ? FIRST_FUNCTION_KEY + Number(functionKey[1]) - 1 : undefined;
}
