import { createEmitter } from '#shell/engine/emitter.ts';
import type { Bounds, Display, Screens, ShellWindow, Size, WindowEvents } from '#shell/types/index.ts';

/** A window that does at once what it is told, for what needs a desktop or a system that isn't here. */
export function fakeWindow(bounds: Bounds = { x: 0, y: 0, width: 1200, height: 800 }): ShellWindow {
  const events = createEmitter<WindowEvents>();
  const state = {
    bounds,
    closed: false,
    visible: true,
    minimized: false,
    maximized: false,
    fullScreen: false,
  };

  async function become(special?: 'minimized' | 'maximized' | 'fullScreen'): Promise<void> {
    const before = { ...state };
    Object.assign(
      state,
      { minimized: false, maximized: false, fullScreen: false },
      special && { [special]: true },
    );
    if (special === 'maximized') events.emit('maximized', undefined);
    if (before.fullScreen !== state.fullScreen) events.emit('full-screen', state.fullScreen);
    if (!special && (before.minimized || before.maximized || before.fullScreen))
      events.emit('restored', undefined);
  }

  async function close(): Promise<boolean> {
    state.closed = true;
    events.emit('closed', undefined);
    return true;
  }

  const window = {
    on: events.on,
    state,
    page: { on: () => {} },
    minSize: { width: 1080, height: 720 },
    get normalBounds() {
      return state.bounds;
    },
    setBounds: async (bounds: Bounds) => void Object.assign(state, { bounds }),
    setMinSize: async (minSize: Size) => void Object.assign(window, { minSize }),
    setBackground: async () => {},
    guardClose: () => {},
    show: async () => {},
    focus: async () => {},
    minimize: () => become('minimized'),
    maximize: () => become('maximized'),
    setFullScreen: (fullScreen: boolean) => become(fullScreen ? 'fullScreen' : undefined),
    restore: () => become(),
    close,
    destroy: close,
  };
  return window as unknown as ShellWindow;
}

/** Displays with these work areas, the primary one first. `plug` replaces them. */
export function fakeScreens(...areas: Bounds[]): Screens & { plug(...areas: Bounds[]): void } {
  const events = createEmitter<{ changed: readonly Display[] }>();
  const screens = {
    on: events.on,
    displays: [] as readonly Display[],
    primary: undefined as Display | undefined,
    plug(...areas: Bounds[]) {
      const displays = areas.map((area) => ({
        id: '',
        bounds: area,
        workArea: area,
        scale: 1,
        primary: false,
      }));
      Object.assign(screens, { displays, primary: displays[0] });
      events.emit('changed', displays);
    },
  };
  screens.plug(...areas);
  return screens as Screens & typeof screens;
}
