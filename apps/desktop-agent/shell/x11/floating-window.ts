import type { Bounds, Size } from '../types/index.ts';
import { answerTo, connectToDisplay, findMarkedWindow, isInState, until } from './client.ts';
import { withdraw } from './restore-window.ts';

/**
 * A window that the window manager has nothing to do with. So it lies above all others, full-screen programs included,
 * on every workspace, and gets the keyboard only when it is given.
 */
export interface FloatingWindow {
  /** Where the window manager left it, in the display's own pixels. */
  readonly place: Bounds;
  show(): Promise<unknown>;
  hide(): Promise<unknown>;
  /** Shows only this part of the window, with round corners. `scale`: the display's own pixels for each unit. */
  cutOut(area: Bounds, scale: number): void;
  /** The window that has the keyboard now gets it back with `returnKeyboard`. */
  takeKeyboard(): Promise<void>;
  returnKeyboard(): void;
  /** To be called when the window has closed. */
  release(): void;
}

type Geometry = Size & { readonly xPos: number; readonly yPos: number };
type Rows = readonly (readonly [x: number, y: number, width: number, height: number])[];

/** What the window manager says of its windows. */
const [NORMAL, MINIMIZED] = [1, 3];
/** Tells `SetInputFocus` that the keyboard is the parent's when the window goes. */
const TO_PARENT = 2;

/** Takes the window, known by a mark in its title, away from the window manager, and leaves it hidden. */
export async function floatWindow(mark: string, cornerRadius: number): Promise<FloatingWindow> {
  const server = await connectToDisplay();
  const { client } = server;
  // The window may be gone at any moment.
  client.on('error', () => {});
  let keyboardOwner: number | undefined;

  async function takeOver() {
    const window = await findMarkedWindow(server, mark);
    const shape = await answerTo<import('x11').ShapeExtension>((done) => client.require('shape', done));
    // Only what the manager has taken in can it let go of.
    await until(
      async () => (await isInState(client, window, MINIMIZED)) || isInState(client, window, NORMAL),
    );
    await withdraw(server, window);
    client.ChangeWindowAttributes(window, { overrideRedirect: 1 });
    const { xPos, yPos, width, height } = await answerTo<Geometry>((done) =>
      client.GetGeometry(window, done),
    );
    return { window, shape, place: { x: xPos, y: yPos, width, height } };
  }
  const { window, shape, place } = await takeOver().catch((error: unknown) => {
    client.terminate();
    throw error;
  });

  return Object.freeze({
    place,
    show() {
      client.MapWindow(window);
      return answerTo((done) => client.RaiseWindow(window, done));
    },
    hide: () => answerTo((done) => client.UnmapWindow(window, done)),
    cutOut(area: Bounds, scale: number) {
      const [x, y, width, height] = [area.x, area.y, area.width, area.height].map((side) =>
        Math.round(side * scale),
      ) as [number, number, number, number];
      const rows = roundedRows({ width, height }, cornerRadius * scale);
      shape.Rectangles(shape.Op.Set, shape.Kind.Bounding, window, x, y, rows);
    },
    async takeKeyboard() {
      const { focus } = await answerTo<{ focus: number }>((done) => client.GetInputFocus(done));
      if (focus !== window) keyboardOwner = focus;
      await answerTo((done) => client.SetInputFocus(window, TO_PARENT, done));
    },
    returnKeyboard() {
      if (keyboardOwner !== undefined) client.SetInputFocus(keyboardOwner, TO_PARENT);
      keyboardOwner = undefined;
    },
    release: () => client.terminate(),
  });
}

/** One strip for each row of the corners, and one for everything between them. */
export function roundedRows({ width, height }: Size, cornerRadius: number): Rows {
  const radius = Math.floor(Math.min(cornerRadius, width / 2, height / 2));
  const corners = Array.from({ length: radius }, (_, row) => {
    const inset = Math.round(radius - Math.sqrt(radius ** 2 - (radius - row - 0.5) ** 2));
    return { row, inset };
  });
  return [
    ...corners.map(({ row, inset }) => [inset, row, width - 2 * inset, 1] as const),
    [0, radius, width, height - 2 * radius],
    ...corners.map(({ row, inset }) => [inset, height - 1 - row, width - 2 * inset, 1] as const),
  ];
}
