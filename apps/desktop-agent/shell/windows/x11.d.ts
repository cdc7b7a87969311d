// The part of the package that the shell uses; it brings no types.
declare module 'x11' {
  type Done<Value> = (error: Error | null | undefined, value: Value) => void;

  export interface Client {
    readonly atoms: { readonly CARDINAL: number };
    on(event: 'error', listener: (error: Error) => void): void;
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
    ChangeProperty(mode: 0, window: number, name: number, type: number, bits: 32, data: Buffer): void;
    DeleteProperty(window: number, name: number): void;
    SendEvent(window: number, propagate: boolean, mask: number, event: Buffer): void;
    QueryPointer(window: number, done: Done<{ rootX: number; rootY: number }>): void;
    MapWindow(window: number): void;
    UnmapWindow(window: number): void;
    terminate(): void;
  }

  export interface Display {
    readonly client: Client;
    readonly screen: readonly { readonly root: number }[];
  }

  const x11: { createClient(done: Done<Display>): Client };
  export default x11;
}
