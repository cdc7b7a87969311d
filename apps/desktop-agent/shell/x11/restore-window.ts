import { atom, connectToDisplay, type DisplayServer, findMarkedWindow, isInState, until } from './client.ts';

const UNMAP_NOTIFY = 18;
/** The events that a window manager listens to on the root window. */
const MANAGER_EVENTS = 0x18_00_00;
const NORMAL_STATE = 1;

/**
 * Brings back a minimised window, known by a mark in its title, and leaves the keyboard where it is. A window manager
 * activates every window that is restored, so it is withdrawn and shown as a new one that the person did not ask for.
 */
export async function mapWithoutFocus(mark: string): Promise<void> {
  const server = await connectToDisplay();
  const { client } = server;
  try {
    const window = await findMarkedWindow(server, mark);
    const userTime = await atom(client, '_NET_WM_USER_TIME');
    client.ChangeProperty(0, window, userTime, client.atoms.CARDINAL, 32, Buffer.alloc(4));
    await withdraw(server, window);
    client.MapWindow(window);
    await until(() => isInState(client, window, NORMAL_STATE));
  } finally {
    client.terminate();
  }
}

/** Has the window manager forget a window, and that it was minimised. */
export async function withdraw({ client, root }: DisplayServer, window: number): Promise<void> {
  client.UnmapWindow(window);
  client.SendEvent(root, false, MANAGER_EVENTS, unmapNotice(root, window));
  await until(() => isInState(client, window, 0));
  client.DeleteProperty(window, await atom(client, '_NET_WM_STATE'));
}

/**
 * The event that tells the window manager that a window is withdrawn. A minimised window is unmapped already,
 * so the manager hears of its withdrawal only by this.
 */
function unmapNotice(root: number, window: number): Buffer {
  const event = Buffer.alloc(32);
  event.writeUInt8(UNMAP_NOTIFY, 0);
  event.writeUInt32LE(root, 4);
  event.writeUInt32LE(window, 8);
  return event;
}
