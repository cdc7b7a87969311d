// Talks with the X11 display server about what the engine cannot do.
import { setTimeout as sleep } from 'node:timers/promises';
import type { Client, Display } from 'x11';

/** How long to wait for the window manager. On a busy machine a window manager may take its time. */
const PATIENCE_MS = 10_000;
const ESCAPE_SYMBOL = 0xff1b;
const KEY_PRESS = { code: 2, mask: 1 };
const KEY_RELEASE = { code: 3, mask: 2 };
const SAME_SCREEN = 1;

export interface DisplayServer {
  readonly client: Client;
  readonly display: Display;
  readonly root: number;
}

export function usesX11({ platform, env }: Pick<NodeJS.Process, 'platform' | 'env'> = process): boolean {
  return platform === 'linux' && Boolean(env.DISPLAY) && env.XDG_SESSION_TYPE !== 'wayland';
}

/**
 * Connects to the display. The package for it is loaded with the first connection. Whoever connects terminates the
 * client.
 */
export async function connectToDisplay(): Promise<DisplayServer> {
  const { default: x11 } = await import('x11');
  const display = await new Promise<Display>((resolve, reject) => {
    x11.createClient((error, opened) => (error ? reject(error) : resolve(opened))).on('error', reject);
  });
  // The package takes the names that it has learnt of one display for those of the next.
  Object.assign(display.client, { atoms: { ...display.client.atoms } });
  return { client: display.client, display, root: display.screen[0]?.root ?? 0 };
}

/** The server's answer to one request; for a request without an answer, that it was carried out. */
export function answerTo<Value>(
  ask: (done: (error: Error | null | undefined, value: Value) => void) => void,
): Promise<Value> {
  return new Promise((resolve, reject) => {
    ask((error, value) => (error ? reject(error) : resolve(value)));
  });
}

export function atom(client: Client, name: string): Promise<number> {
  return answerTo((done) => client.InternAtom(false, name, done));
}

/** A property of a window; empty when it has none, or is gone. */
export async function readProperty(
  client: Client,
  window: number,
  name: string,
  mostWords = 4096,
): Promise<Buffer> {
  const id = await atom(client, name);
  return answerTo<{ data: Buffer }>((done) => client.GetProperty(0, window, id, 0, 0, mostWords, done)).then(
    ({ data }) => data,
    () => Buffer.alloc(0),
  );
}

export function numbersIn(data: Buffer): number[] {
  return Array.from({ length: data.length >> 2 }, (_, index) => data.readUInt32LE(index * 4));
}

/** The window whose title has the mark, when the window manager knows of it. */
export function findMarkedWindow({ client, root }: DisplayServer, mark: string): Promise<number> {
  return until(async () => {
    for (const window of numbersIn(await readProperty(client, root, '_NET_CLIENT_LIST')))
      if ((await readProperty(client, window, '_NET_WM_NAME')).includes(mark)) return window;
    return undefined;
  });
}

/** Whether the display has the keyboard in an app window that the engine opened for the application of this name. */
export async function isActiveApp(name: string): Promise<boolean> {
  const { client, root } = await connectToDisplay();
  try {
    const [window = 0] = numbersIn(await readProperty(client, root, '_NET_ACTIVE_WINDOW'));
    const [instance, application] = (await readProperty(client, window, 'WM_CLASS')).toString().split('\0');
    return instance?.startsWith('crx_') === true && application === name;
  } finally {
    client.terminate();
  }
}

export async function isInState(client: Client, window: number, wanted: number): Promise<boolean> {
  return (numbersIn(await readProperty(client, window, 'WM_STATE'))[0] ?? 0) === wanted;
}

/** Asks again and again, for as long as a window manager may take. */
export async function until<Value>(look: () => Promise<Value | undefined>): Promise<Value> {
  for (const end = Date.now() + PATIENCE_MS; Date.now() < end; await sleep(5)) {
    const value = await look();
    if (value) return value;
  }
  throw new Error('The window manager does not answer.');
}

/** The key of a keyboard that makes a sign, by the number that the display server knows the sign by. */
export async function keycodeOf(
  { client, display }: DisplayServer,
  symbol: number,
): Promise<number | undefined> {
  const { min_keycode: first, max_keycode: last } = display;
  const mapping = await answerTo<readonly (readonly number[])[]>((done) =>
    client.GetKeyboardMapping(first, last - first + 1, done),
  );
  const index = mapping.findIndex((symbols) => symbols[0] === symbol);
  return index < 0 ? undefined : first + index;
}

/** Presses Escape in the active window, whichever part of it has the keyboard. */
export async function pressEscape(): Promise<void> {
  const server = await connectToDisplay();
  const { client, root } = server;
  try {
    const keycode = await keycodeOf(server, ESCAPE_SYMBOL);
    const [window] = numbersIn(await readProperty(client, root, '_NET_ACTIVE_WINDOW'));
    if (!keycode || !window) return;
    for (const { code, mask } of [KEY_PRESS, KEY_RELEASE]) {
      const event = Buffer.alloc(32);
      event.writeUInt8(code, 0);
      event.writeUInt8(keycode, 1);
      event.writeUInt32LE(root, 8);
      event.writeUInt32LE(window, 12);
      event.writeUInt8(SAME_SCREEN, 30);
      client.SendEvent(window, false, mask, event);
    }
    // Its answer comes after both have been sent on.
    await answerTo<{ focus: number }>((done) => client.GetInputFocus(done));
  } finally {
    client.terminate();
  }
}
