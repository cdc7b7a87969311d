import { randomUUID } from 'node:crypto';
import type { EngineConnection } from '../../engine/connection.ts';
import type { EngineAccess } from '../../internals.ts';
import { usesX11 } from '../../x11/client.ts';
import { floatWindow } from '../../x11/floating-window.ts';

/**
 * A native window that nobody sees, there while something is being downloaded. Before its last window closes meanwhile,
 * the engine asks the person in its own name; with another one it leaves that question to us.
 */
export interface UnseenWindow {
  readonly isOpen: boolean;
  keep(wanted: boolean): void;
}

/**
 * How long a download has to last to get the window. Most downloads are over before it is worth its making.
 */
const DELAY_MS = 1_000;
/** How far outside the screen the window lies. The engine leaves a corner of it on the screen. */
const FAR_AWAY = 5_000;

export function createUnseenWindow(engine: EngineAccess, headless: boolean): UnseenWindow {
  /** Whether the window can be hidden. Other systems than X11 would show it. */
  const isPossible = !headless && usesX11();
  let current: { close?: () => void; timer?: NodeJS.Timeout } | undefined;

  engine.onEnd(() => {
    clearTimeout(current?.timer);
    current = undefined;
  });

  function open(): void {
    const own: NonNullable<typeof current> = {};
    current = own;
    own.timer = setTimeout(async () => {
      const close = await openWithdrawn(engine.connection).catch(() => undefined);
      if (current === own && close) own.close = close;
      else close?.();
    }, DELAY_MS).unref();
  }

  return Object.freeze({
    get isOpen() {
      return current?.close !== undefined;
    },
    keep(wanted: boolean) {
      if (!isPossible || wanted === (current !== undefined)) return;
      if (wanted) return open();
      clearTimeout(current?.timer);
      current?.close?.();
      current = undefined;
    },
  });
}

async function openWithdrawn({ root }: EngineConnection): Promise<() => void> {
  const mark = randomUUID();
  const { targetId } = await root.send('Target.createTarget', {
    url: `data:text/html,<title>${mark}</title>`,
    newWindow: true,
    background: true,
    // It can be seen for a moment before it is withdrawn, also a minimised one. The first of a profile still begins in
    // the usual size; the engine remembers this one for the next.
    width: 1,
    height: 1,
    left: FAR_AWAY,
    top: FAR_AWAY,
  });
  const close = () => void root.send('Target.closeTarget', { targetId }).catch(() => {});
  try {
    const { release } = await floatWindow(mark, 0);
    return () => {
      release();
      close();
    };
  } catch (error) {
    close();
    throw error;
  }
}
