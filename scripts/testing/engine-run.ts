import { chmod, mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import type { TestProject } from 'vitest/node';

import { ensurePages } from '../../apps/desktop-agent/renderer/scripts/ensure-pages.ts';
import { ensureBundles } from '../bundles/ensure-bundles.ts';
import { hasEnded } from './browser-turns.ts';

declare module 'vitest' {
  interface ProvidedContext {
    /** Where all runs of this machine queue for their browsers. */
    turnsFolder: string;
    /** Whether the whole application is the installed one. */
    isInstalled: boolean;
  }
}

/** With the number of the run's process. Short, because browsers have sockets in it, whose paths may not be long. */
const RUN_FOLDER = /^orvan-(\d+)-/;

/**
 * Tests in real pages need the pages and the bundles. And whatever tests and their browsers write has one folder that goes with the
 * run, also when a test was stopped before it could clean up.
 */
export async function setup(project: TestProject): Promise<() => Promise<void>> {
  await ensureBundles();
  await ensurePages();
  // Both projects that start browsers come here, and share what the run makes.
  const isSecond = basename(tmpdir()).startsWith(`orvan-${process.pid}-`);
  const usual = isSecond ? dirname(tmpdir()) : tmpdir();
  project.provide('turnsFolder', join(usual, `orvan-turns-${process.getuid?.() ?? 'own'}`));
  if (isSecond) return async () => undefined;
  await removeAbandoned(usual);
  const folder = await mkdtemp(join(usual, `orvan-${process.pid}-`));
  // A program may run as somebody else, who must get as far as its files.
  await chmod(folder, 0o711);
  // Compiled modules are worth keeping from one run to the next.
  process.env.NODE_COMPILE_CACHE ??= join(usual, 'node-compile-cache');
  process.env.TMPDIR = folder;
  return () => remove(folder);
}

/** A run that was killed could remove nothing. */
async function removeAbandoned(usual: string): Promise<void> {
  const abandoned = (await readdir(usual)).filter((name) => {
    const pid = RUN_FOLDER.exec(name)?.[1];
    return pid !== undefined && hasEnded(Number(pid));
  });
  await Promise.all(abandoned.map((name) => remove(join(usual, name))));
}

function remove(folder: string): Promise<void> {
  return rm(folder, { recursive: true, force: true, maxRetries: 10 });
}
