import { spawnSync } from 'node:child_process';

/**
 * Whether the system has all these programs, for tests that are passed over without them. With `CI` set a run fails in
 * place of that: there each test has to run, and `.ci/run` installs what they need.
 */
export function hasPrograms(...names: readonly string[]): boolean {
  const missing = names.filter((name) => spawnSync('which', [name]).status !== 0);
  if (missing.length > 0 && process.env.CI) throw new Error(`Not installed: ${missing.join(', ')}.`);
  return missing.length === 0;
}
