import type { Dock } from '#shell/types/index.ts';

/** Keeps the application's icon in the Dock of macOS, from which services that run without a window may take it. */
export async function ensureMacOSDockVisibility(
  dock: Dock | undefined,
  platform: NodeJS.Platform,
): Promise<{ readonly supported: boolean; readonly visible: boolean }> {
  if (platform !== 'darwin' || !dock) return { supported: false, visible: false };
  await dock.show();
  if (!dock.visible) await dock.show();
  return { supported: true, visible: dock.visible };
}
