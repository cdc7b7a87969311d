import { setTimeout as sleep } from 'node:timers/promises';
import type { Client, Display } from 'x11';

import type { Point } from '../types/index.ts';

const UNMAP_NOTIFY = 18;
/** The events that a window manager listens to on the root window. */
const MANAGER_EVENTS = 0x18_00_00;
const NORMAL_STATE = 1;
const PATIENCE_MS = 2_000;

export function usesX11({ platform, env }: Pick<NodeJS.Process, 'platform' | 'env'> = process): boolean {
  return platform === 'linux' && Boolean(env.DISPLAY) && env.XDG_SESSION_TYPE !== 'wayland';
}

/**
 * Brings back a minimised window, known by a mark in its title, and leaves the keyboard where it is. A window manager
 * activates every window that is restored, so it is withdrawn and shown as a new one that the person did not ask for.
 */
export async function mapWithoutFocus(mark: string): Promise<void> {
  const { client, screen } = await connect();
  const root = screen[0]?.root ?? 0;
  const read = (window: number, name: string) => readProperty(client, window, name);
  const isInState = async (window: number, wanted: number) =>
    (numbersIn(await read(window, 'WM_STATE'))[0] ?? 0) === wanted;

  async function findMarked(): Promise<number | undefined> {
    for (const window of numbersIn(await read(root, '_NET_CLIENT_LIST')))
      if ((await read(window, '_NET_WM_NAME')).includes(mark)) return window;
    return undefined;
  }

  try {
    const window = await until(findMarked);
    const userTime = await atom(client, '_NET_WM_USER_TIME');
    client.ChangeProperty(0, window, userTime, client.atoms.CARDINAL, 32, Buffer.alloc(4));
    client.UnmapWindow(window);
    client.SendEvent(root, false, MANAGER_EVENTS, unmapNotice(root, window));
    await until(() => isInState(window, 0));
    client.DeleteProperty(window, await atom(client, '_NET_WM_STATE'));
    client.MapWindow(window);
    await until(() => isInState(window, NORMAL_STATE));
  } finally {
    client.terminate();
  }
}

/** Where the pointer is, in the display's own pixels, whatever window it is over. */
export async function queryPointer(): Promise<Point> {
  const { client, screen } = await connect();
  return new Promise<Point>((resolve, reject) => {
    client.QueryPointer(screen[0]?.root ?? 0, (error, place) =>
      error ? reject(error) : resolve({ x: place.rootX, y: place.rootY }),
    );
  }).finally(() => client.terminate());
}

async function connect(): Promise<Display> {
  const { default: x11 } = await import('x11');
  return new Promise((resolve, reject) => {
    x11.createClient((error, display) => (error ? reject(error) : resolve(display))).on('error', reject);
  });
}

function atom(client: Client, name: string): Promise<number> {
  return new Promise((resolve, reject) => {
    client.InternAtom(false, name, (error, id) => (error ? reject(error) : resolve(id)));
  });
}

/** Empty when the window has none, or is gone. */
async function readProperty(client: Client, window: number, name: string): Promise<Buffer> {
  const id = await atom(client, name);
  return new Promise((resolve) => {
    client.GetProperty(0, window, id, 0, 0, 4096, (error, property) =>
      resolve(error ? Buffer.alloc(0) : property.data),
    );
  });
}

function numbersIn(data: Buffer): number[] {
  return Array.from({ length: data.length >> 2 }, (_, index) => data.readUInt32LE(index * 4));
}

/** A minimised window is unmapped already, so the manager hears of its withdrawal only by this. */
function unmapNotice(root: number, window: number): Buffer {
  const event = Buffer.alloc(32);
  event.writeUInt8(UNMAP_NOTIFY, 0);
  event.writeUInt32LE(root, 4);
  event.writeUInt32LE(window, 8);
  return event;
}

async function until<Value>(look: () => Promise<Value | undefined>): Promise<Value> {
  for (const end = Date.now() + PATIENCE_MS; Date.now() < end; await sleep(5)) {
    const value = await look();
    if (value) return value;
  }
  throw new Error('The window manager does not answer.');
}
