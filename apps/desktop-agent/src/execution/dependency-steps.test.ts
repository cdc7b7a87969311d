import { expect, test } from 'vitest';

import { barrierDependencies, runDependencySteps, type StepMode } from './dependency-steps.ts';

interface TestStep {
  id: string;
  needs?: string[];
  mode?: StepMode;
}

/** Runs steps that end when told to, and shows which are running. */
function play(steps: TestStep[], options: { completed?: string[]; checkCancelled?: () => void } = {}) {
  const running = new Map<string, (result?: unknown) => void>();
  const completed = new Set(options.completed);
  const outcome = runDependencySteps({
    ...options,
    steps,
    completed,
    dependencies: ({ needs = [] }) => needs,
    mode: ({ mode = 'parallel' }) => mode,
    execute: ({ id }) => new Promise<unknown>((resolve) => running.set(id, resolve)),
  });
  outcome.catch(() => {});

  const now = async () => {
    await new Promise(setImmediate);
    return [...running.keys()];
  };
  const end = (id: string, result?: unknown) => {
    running.get(id)!(result);
    running.delete(id);
    return now();
  };
  return { completed, end, now, outcome };
}

test('three run at once, each as soon as what it needs is done', async () => {
  const steps = [{ id: 'a' }, { id: 'b', needs: ['a'] }, { id: 'c' }, { id: 'd' }, { id: 'e' }, { id: 'f' }];
  const run = play(steps, { completed: ['c'] });
  expect(await run.now()).toEqual(['a', 'd', 'e']);
  expect(await run.end('a')).toEqual(['d', 'e', 'b']);
  expect(await run.end('d')).toEqual(['e', 'b', 'f']);
  await run.end('b');
  await run.end('e');
  await run.end('f');
  expect(await run.outcome).toBeNull();
});

test('an exclusive step waits for quiet and lets nothing pass it; serial ones take turns', async () => {
  const run = play([
    { id: 'a' },
    { id: 'alone', mode: 'exclusive' },
    { id: 's1', mode: 'serial' },
    { id: 's2', mode: 'serial' },
    { id: 'b' },
  ]);
  expect(await run.now()).toEqual(['a']);
  expect(await run.end('a')).toEqual(['alone']);
  expect(await run.end('alone')).toEqual(['s1', 'b']);
  expect(await run.end('s1')).toEqual(['b', 's2']);
});

test('after a failure nothing new starts, and what runs may finish', async () => {
  const run = play([{ id: 'a' }, { id: 'b' }, { id: 'c' }, { id: 'd' }]);
  await run.now();
  expect(await run.end('b', false)).toEqual(['a', 'c']);
  await run.end('a');
  await run.end('c');
  expect(await run.outcome).toEqual({ step: { id: 'b' }, result: false });
  expect([...run.completed]).toEqual(['a', 'c']);
});

test('a step that can never start ends the run', async () => {
  expect(await play([{ id: 'a', needs: ['nowhere'] }]).outcome).toEqual({ deadlocked: true });
});

test('a cancelled run waits for its steps and fails with the cancellation', async () => {
  let stopped = false;
  const checkCancelled = () => {
    if (stopped) throw new Error('stopped');
  };
  const run = play([{ id: 'a' }, { id: 'b', needs: ['a'] }], { checkCancelled });
  await run.now();
  stopped = true;
  expect(await run.end('a')).toEqual([]);
  await expect(run.outcome).rejects.toThrow('stopped');
});

test('a step that needs approval stands between those before it and those after it', () => {
  const needs: Record<string, string[]> = { a: ['late'] };
  const table = (ids: string[]) =>
    Object.fromEntries(
      barrierDependencies(
        ids.map((id) => ({ id })),
        ({ id }) => needs[id] ?? [],
        ({ id }) => id === 'approve',
      ),
    );
  expect(table(['first', 'approve', 'c'])).toEqual({ first: [], approve: ['first'], c: ['approve'] });
  expect(table(['a', 'approve', 'late'])).toEqual({ approve: [], late: ['approve'], a: ['late', 'approve'] });
  expect(() => table(['a'])).toThrow('Step dependencies could not be resolved.');
});
