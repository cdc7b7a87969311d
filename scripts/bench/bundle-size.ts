/*
 * Adds up the built scripts and styles of the renderer, raw and gzipped. It only reads `dist`, so
 * the pages must have been built before, or `readdir` throws.
 */
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { gzipSync } from 'node:zlib';

import type { Measurement } from '../measurement.ts';

export const measurements: readonly Measurement[] = [
  { name: 'Scripts and styles of the UI', measure: bundleSize },
];

const PAGES = fileURLToPath(new URL('../../apps/desktop-agent/renderer/dist', import.meta.url));

async function bundleSize(): Promise<string> {
  const names = await readdir(PAGES, { recursive: true });
  const files = await Promise.all(
    names.filter((name) => /\.(?:js|css)$/.test(name)).map((name) => readFile(join(PAGES, name))),
  );
  const whole = sum(files.map((file) => file.length));
  // Each file is packed by itself, so text repeated across files saves nothing here.
  const packed = sum(files.map((file) => gzipSync(file).length));
  return `${kilobytes(whole)} (${kilobytes(packed)} packed)`;
}

function sum(values: readonly number[]): number {
  return values.reduce((total, value) => total + value, 0);
}

/**
 * Rounds to whole units of 1,024 bytes: 1,536 bytes become "2 KB".
 */
function kilobytes(bytes: number): string {
  return `${Math.round(bytes / 1024)} KB`;
}
