import { errorMessage } from '#shared/coded-error.ts';
import type { Off, ShellWindow } from '#shell/types/index.ts';
import { hostLog } from '../app/host-log.ts';

/** What an area hears of the windows that show the UI. `workspace.registry.has` tells those with tabs. */
export interface WindowNotices {
  /** Its page has loaded nothing yet: the place for `window.page.on(…)`. */
  opened(window: ShellWindow): void;
  /** The person has moved to it: the time to dismiss overlays in the other windows. */
  focused(window: ShellWindow): void;
  /** A window is gone, but still counts as one, and as the owner of its tabs. Only of windows with tabs. */
  leaving(window: ShellWindow): void;
  closed(window: ShellWindow): void;
}

/** What windows ask the areas. One yes decides. */
export interface WindowQuestions {
  /** Whether a new primary window opens as the first-run card. */
  showsOnboarding(): boolean;
  /** In such a window the close key closes the tab, before the page sees it. */
  isDraggedOutWindow(window: ShellWindow): boolean;
}

export type WindowListener = Partial<WindowNotices & WindowQuestions>;

export interface WindowListeners {
  listen(listener: WindowListener): Off;
  tell(name: keyof WindowNotices, window: ShellWindow): void;
  ask<Name extends keyof WindowQuestions>(name: Name, ...args: Parameters<WindowQuestions[Name]>): boolean;
}

export function createWindowListeners(): WindowListeners {
  const listeners = new Set<WindowListener>();

  /** Calls a listener. One that fails harms neither the window nor the other listeners. */
  function call(listener: WindowListener, name: keyof WindowListener, args: readonly unknown[]): unknown {
    const hear = listener[name];
    try {
      return hear && Reflect.apply(hear, listener, args);
    } catch (error) {
      return hostLog.warn(`A listener to "${name}" of a window failed: ${errorMessage(error)}`);
    }
  }

  return Object.freeze({
    listen(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    tell(name, window) {
      for (const listener of [...listeners]) call(listener, name, [window]);
    },
    ask: (name, ...args) => [...listeners].some((listener) => call(listener, name, args) === true),
  } satisfies WindowListeners);
}
