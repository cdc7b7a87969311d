// Test files that start browsers take turns on the whole machine, whichever checkout they belong to. A folder holds one
// ticket for each process: `held-PID` while it has a turn, `TIME-PID` while it waits for one.
import { mkdirSync, readdirSync, renameSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

export interface TurnOptions {
  readonly folder: string;
  /** How many may have their turn at once. */
  readonly slots: number;
  /** Lets those go first who come up to this much later. */
  readonly yieldMs?: number;
}

const LOOK_MS = 100;
/** A ticket that nobody has touched for so long is of a suspended process, or of one whose number went to another. */
const SILENCE_MS = 60_000;

/** Waits for a turn and returns how to give it back. It also ends with this process, however that ends. */
export async function takeTurn({ folder, slots, yieldMs = 0 }: TurnOptions): Promise<() => void> {
  mkdirSync(folder, { recursive: true });
  const waiting = `${Date.now() + yieldMs}-${process.pid}`;
  do writeFileSync(join(folder, waiting), '');
  while (await mustWait(folder, waiting, slots));

  const held = join(folder, `held-${process.pid}`);
  renameSync(join(folder, waiting), held);
  const heartbeat = setInterval(() => touch(held), SILENCE_MS / 10).unref();
  return () => {
    clearInterval(heartbeat);
    rmSync(held, { force: true });
  };
}

/** True, after a pause, while all slots belong to holders and to those who came earlier. */
async function mustWait(folder: string, own: string, slots: number): Promise<boolean> {
  const ahead = readdirSync(folder).filter((name) => name.startsWith('held-') || name < own);
  if (ahead.filter((name) => isAlive(join(folder, name))).length < slots) return false;
  await sleep(LOOK_MS);
  return true;
}

function isAlive(ticket: string): boolean {
  if (hasEnded(Number(ticket.split('-').at(-1)))) {
    rmSync(ticket, { force: true });
    return false;
  }
  // One that is gone this moment may have become a held one.
  const touched = statSync(ticket, { throwIfNoEntry: false })?.mtimeMs ?? Date.now();
  return Date.now() - touched < SILENCE_MS;
}

function touch(ticket: string): void {
  try {
    utimesSync(ticket, new Date(), new Date());
  } catch {
    // Somebody has emptied the folder; the test can go on all the same.
  }
}

export function hasEnded(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return false;
  } catch (error) {
    // Another person's process may not be asked, and so it runs.
    return error instanceof Error && 'code' in error && error.code === 'ESRCH';
  }
}
