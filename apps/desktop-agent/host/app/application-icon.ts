import { readFileSync } from 'node:fs';
import { join } from 'node:path';

let icon: Uint8Array | undefined;

/** The brand mark as PNG, for what the system draws in the application's name. */
export function applicationIcon(): Uint8Array {
  icon ??= readFileSync(join(import.meta.dirname, 'application-icon.png'));
  return icon;
}
