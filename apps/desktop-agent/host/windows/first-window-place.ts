import { scheduleQuietly } from '#common/schedule.ts';
import { logFailure } from '#common/storage/storage-trouble.ts';
import type { Bounds, ShellWindow } from '#shell/types/index.ts';
import type { UiPreferences } from '../app/preferences/ui-preferences.ts';
import type { BrowserWindowRegistry } from './window-registry.ts';

/** How long a window must rest before its place is saved. Somebody who drags one goes through many places. */
const SETTLED_MS = 500;

export interface SavedWindowPlace {
  readonly bounds: Bounds;
  readonly maximized: boolean;
}

/** Where the first window was left. The saved session has the places of the others. */
export interface FirstWindowPlace {
  /** Undefined before there has been one. */
  read(): SavedWindowPlace | undefined;
  /** For every window: each may become the first. */
  follow(window: ShellWindow): void;
}

export function createFirstWindowPlace(parts: {
  readonly registry: Pick<BrowserWindowRegistry, 'primary'>;
  readonly preferences: Pick<UiPreferences, 'getUiPreference' | 'writeUiPreference'>;
  /** The first window is a smaller one then. */
  readonly showsOnboarding: () => boolean;
}): FirstWindowPlace {
  const { registry, preferences } = parts;
  let cancel = () => {};

  function read(): SavedWindowPlace | undefined {
    const text = preferences.getUiPreference('firstWindowPlace') ?? '';
    const [x = 0, y = 0, width = 0, height = 0, maximized] = text.split(',').map(Number);
    return width && height ? { bounds: { x, y, width, height }, maximized: maximized === 1 } : undefined;
  }

  function save(): void {
    const window = registry.primary;
    if (!window || window.state.closed || window.state.minimized || parts.showsOnboarding()) return;
    // One that the engine has opened maximized has had no others yet.
    const bounds = window.normalBounds.width > 0 ? window.normalBounds : read()?.bounds;
    const { x, y, width, height } = bounds ?? window.state.bounds;
    const text = [x, y, width, height, Number(window.state.maximized)].join();
    try {
      if (text !== preferences.getUiPreference('firstWindowPlace'))
        preferences.writeUiPreference('firstWindowPlace', text);
    } catch (error) {
      logFailure(error);
    }
  }

  function saveSoon(): void {
    cancel();
    cancel = scheduleQuietly(save, SETTLED_MS);
  }

  return {
    read,
    follow(window) {
      for (const change of ['moved', 'resized', 'maximized', 'restored', 'closed'] as const)
        window.on(change, saveSoon);
    },
  };
}
