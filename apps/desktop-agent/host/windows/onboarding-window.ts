import type { Done } from '#shared/contracts/area-contract.ts';
import type { Screens, ShellWindow } from '#shell/types/index.ts';
import {
  fitWindow,
  onboardingWindowGeometry,
  type WindowGeometry,
  workAreaMatching,
} from './window-geometry.ts';

/** Turns a window into the first-run card, and gives it its size and state back afterwards. */
export interface OnboardingWindowPresentation {
  setEnabled(window: ShellWindow | undefined, enabled: boolean): Promise<Done>;
  /** For a window that was opened as the card: this is the geometry that it gets afterwards. */
  openedAsCard(window: ShellWindow, afterwards: WindowGeometry): void;
}

interface Remembered extends WindowGeometry {
  readonly maximized: boolean;
  readonly fullScreen: boolean;
}

export function createOnboardingWindowPresentation(
  screens: Pick<Screens, 'displays' | 'primary'>,
): OnboardingWindowPresentation {
  const remembered = new WeakMap<ShellWindow, Remembered>();

  async function setEnabled(window: ShellWindow | undefined, enabled: boolean): Promise<Done> {
    if (!window || window.state.closed) return { ok: false };
    try {
      await (enabled ? showCard(window) : leaveCard(window));
      return { ok: true };
    } catch {
      return { ok: false };
    }
  }

  async function showCard(window: ShellWindow): Promise<void> {
    if (remembered.has(window)) return;
    const { maximized, fullScreen } = window.state;
    const bounds = window.normalBounds;
    remembered.set(window, { bounds, minSize: window.minSize, maximized, fullScreen });
    // The card then fills that space, without a change of desktops.
    if (fullScreen) return;
    if (maximized) await window.restore();
    await fitWindow(window, onboardingWindowGeometry(workAreaMatching(screens, bounds)), screens);
  }

  async function leaveCard(window: ShellWindow): Promise<void> {
    const before = remembered.get(window);
    if (!before) return;
    remembered.delete(window);
    if (!window.state.fullScreen) return restore(window, before);

    if (!before.fullScreen) {
      const stop = window.on('full-screen', () => {
        stop();
        restore(window, before).catch(() => {});
      });
    }
    await window.setMinSize(before.minSize);
  }

  async function restore(window: ShellWindow, before: Remembered): Promise<void> {
    if (window.state.closed || remembered.has(window)) return;
    // The engine sizes only an ordinary window, and the person may have maximized the card.
    const maximized = before.maximized || window.state.maximized;
    await window.restore();
    await fitWindow(window, before, screens);
    if (maximized) await window.maximize();
  }

  return Object.freeze({
    setEnabled,
    openedAsCard: (window: ShellWindow, afterwards: WindowGeometry) =>
      void remembered.set(window, { ...afterwards, maximized: false, fullScreen: false }),
  });
}
