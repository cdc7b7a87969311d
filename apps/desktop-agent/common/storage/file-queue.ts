import { resolve } from 'node:path';

export interface FileQueue {
  /** Runs the operation once every earlier one on the same file has settled, whatever became of it. */
  run<Result>(file: string, operation: () => Promise<Result>): Promise<Result>;
}

/** Keeps the operations on one file apart, in the order in which they were asked for. */
export function createFileQueue(): FileQueue {
  const tails = new Map<string, Promise<unknown>>();

  function run<Result>(file: string, operation: () => Promise<Result>): Promise<Result> {
    const key = resolve(file);
    const outcome = (tails.get(key) ?? Promise.resolve()).then(operation);
    const tail = outcome.then(leave, leave);
    tails.set(key, tail);
    return outcome;

    function leave() {
      if (tails.get(key) === tail) tails.delete(key);
    }
  }

  return Object.freeze({ run });
}
