import { setFlagsFromString } from 'node:v8';

/**
 * Keeps the room for new objects at its present size. It would grow with every burst of work, up to 128 MB, and is
 * rarely given back. A start needs it to grow, so this is for when the start is over.
 */
export function keepYoungSpace(): void {
  setFlagsFromString('--semi-space-growth-factor=1');
}
