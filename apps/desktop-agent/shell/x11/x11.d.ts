// The part of the package that the shell uses; it brings no types.
declare module 'x11' {
  type Done<Value> = (error: Error | null | undefined, value: Value) => void;

  export interface Client {
    readonly atoms: { readonly CARDINAL: number };
    on(event: 'error', listener: (error: Error) => void): void;
    on(event: 'end', listener: () => void): void;
    on(event: 'event', listener: (event: XEvent) => void): void;
    AllocID(): number;
    CreateWindow(id: number, parent: number, x: number, y: number, width: number, height: number): void;
    ConvertSelection(
      requestor: number,
      selection: number,
      target: number,
      property: number,
      time: number,
    ): void;
    GetAtomName(id: number, done: Done<string>): void;
    InternAtom(onlyIfExists: boolean, name: string, done: Done<number>): void;
    GetProperty(
      remove: 0,
      window: number,
      name: number,
      type: 0,
      offset: number,
      length: number,
      done: Done<{ data: Buffer }>,
    ): void;
    ChangeProperty(mode: 0, window: number, name: number, type: number, bits: 8 | 32, data: Buffer): void;
    DeleteProperty(window: number, name: number): void;
    ChangeWindowAttributes(window: number, values: { overrideRedirect: 0 | 1 }): void;
    SendEvent(window: number, propagate: boolean, mask: number, event: Buffer): void;
    QueryPointer(window: number, done: Done<{ rootX: number; rootY: number; keyMask: number }>): void;
    MapWindow(window: number): void;
    UnmapWindow(window: number, done?: Done<unknown>): void;
    RaiseWindow(window: number, done: Done<unknown>): void;
    GetInputFocus(done: Done<{ focus: number; revertTo: number }>): void;
    SetInputFocus(window: number, revertTo: 0 | 1 | 2, done?: Done<unknown>): void;
    GetKeyboardMapping(first: number, count: number, done: Done<readonly (readonly number[])[]>): void;
    GrabKey(
      window: number,
      ownerEvents: 0 | 1,
      modifiers: number,
      keycode: number,
      pointerMode: 0 | 1,
      keyboardMode: 0 | 1,
      done: Done<unknown>,
    ): void;
    UngrabKey(window: number, keycode: number, modifiers: number): void;
    GetGeometry(
      drawable: number,
      done: Done<{ xPos: number; yPos: number; width: number; height: number }>,
    ): void;
    GetImage(
      format: 2,
      drawable: number,
      x: number,
      y: number,
      width: number,
      height: number,
      planes: number,
      done: Done<{ depth: number; data: Buffer }>,
    ): void;
    require(extension: 'shape', done: Done<ShapeExtension>): void;
    require(extension: 'xinerama', done: Done<ScreensExtension>): void;
    require(extension: 'xkb', done: Done<KeyboardExtension>): void;
    terminate(): void;
  }

  export interface XEvent {
    readonly name: string;
    readonly keycode: number;
    /** The modifiers that were held. */
    readonly buttons: number;
    /** In milliseconds of the server's clock. */
    readonly time: number;
    /** Where the answer about a selection lies; 0 without one. */
    readonly property: number;
    /** The modifiers that are held now, when the keyboard tells of them. */
    readonly mods: number;
  }

  export interface ShapeExtension {
    readonly Kind: { readonly Bounding: 0; readonly Input: 2 };
    readonly Op: { readonly Set: 0 };
    Rectangles(
      operation: 0,
      kind: 0 | 2,
      window: number,
      x: number,
      y: number,
      rectangles: readonly (readonly [x: number, y: number, width: number, height: number])[],
    ): void;
  }

  export interface KeyboardExtension {
    SelectEvents(
      keyboard: number,
      events: number,
      none: 0,
      all: number,
      affectedMap: number,
      map: number,
    ): void;
    GetState(keyboard: number, done: Done<{ mods: number }>): void;
  }

  export interface ScreensExtension {
    /** The main one first. */
    QueryScreens(done: Done<readonly { x: number; y: number; width: number; height: number }[]>): void;
  }

  export interface Display {
    readonly client: Client;
    readonly min_keycode: number;
    readonly max_keycode: number;
    readonly screen: readonly {
      readonly root: number;
      readonly pixel_width: number;
      readonly pixel_height: number;
    }[];
  }

  const x11: { createClient(done: Done<Display>): Client };
  export default x11;
}
