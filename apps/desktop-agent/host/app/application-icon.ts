import { readFileSync } from 'node:fs';
import { join } from 'node:path';

export const APPLICATION_ICON_FILE = join(import.meta.dirname, 'application-icon.png');

let icon: Uint8Array | undefined;

/** The brand mark as PNG, for what the system draws in the application's name. */
export function applicationIcon(): Uint8Array {
  icon ??= readFileSync(APPLICATION_ICON_FILE);
  return icon;
}
