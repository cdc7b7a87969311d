/** The most steps that run at once, whatever a plan allows. */
export const MAX_CONCURRENT_STEPS = 3;

export interface Step {
  id: string;
}

/** Exclusive steps run alone, serial ones beside parallel ones only. */
export type StepMode = 'exclusive' | 'serial' | 'parallel';

export interface DependencyStepsOptions<S extends Step, Result> {
  /** In the order of the plan. */
  steps: readonly S[];
  /** Ids of finished steps. A resumed run brings them along; this run adds its own. */
  completed: Set<string>;
  dependencies: (step: S) => readonly string[];
  mode?: (step: S) => StepMode;
  execute: (step: S) => Result | Promise<Result>;
  /** Throws when the run must stop. */
  checkCancelled?: () => void;
  /** Whether new steps may start now. */
  canDispatch?: () => boolean;
  /** Without it, every result but the absence of a value is a failure. */
  isFailure?: (result: Result) => boolean;
}

export type StepsOutcome<S extends Step, Result> = null | { step: S; result: Result } | { deadlocked: true };

type Settled<S, Result> = { step: S } & ({ result: Result } | { error: unknown });

/** Runs steps as what they depend on completes. After the first failure nothing new starts. */
export async function runDependencySteps<S extends Step, Result>(
  options: DependencyStepsOptions<S, Result>,
): Promise<StepsOutcome<S, Result>> {
  const { steps, completed, execute, isFailure = isPresent } = options;
  const { mode = () => 'exclusive', checkCancelled = () => {}, canDispatch = () => true } = options;
  const running = new Map<S, Promise<Settled<S, Result>>>();
  let firstError: { error: unknown } | undefined;
  let firstFailure: { step: S; result: Result } | undefined;

  while (running.size || steps.some(({ id }) => !completed.has(id))) {
    noteThrow(checkCancelled);
    if (!firstError && !firstFailure) startReadySteps();
    if (running.size) takeIn(await Promise.race(running.values()));
    else if (!firstError && !firstFailure) return { deadlocked: true };

    if (running.size) continue;
    if (firstError) throw firstError.error;
    if (firstFailure) return firstFailure;
  }
  checkCancelled();
  return null;

  function startReadySteps() {
    for (const step of steps) {
      if (!canDispatch() || running.size >= MAX_CONCURRENT_STEPS) return;
      if (!isReady(step)) continue;
      const own = mode(step);
      if (own === 'exclusive' && running.size) return;
      if (own === 'serial' && isSerialRunning()) continue;
      running.set(step, start(step));
      if (own === 'exclusive') return;
    }
  }

  function isReady(step: S): boolean {
    if (completed.has(step.id) || running.has(step)) return false;
    return options.dependencies(step).every((id) => completed.has(id));
  }

  function isSerialRunning(): boolean {
    return [...running.keys()].some((step) => mode(step) === 'serial');
  }

  async function start(step: S): Promise<Settled<S, Result>> {
    try {
      await null;
      checkCancelled();
      return { step, result: await execute(step) };
    } catch (error) {
      return { step, error };
    }
  }

  function takeIn(settled: Settled<S, Result>) {
    running.delete(settled.step);
    if ('error' in settled) firstError ??= settled;
    else if (isFailure(settled.result)) firstFailure ??= settled;
    else completed.add(settled.step.id);
  }

  function noteThrow(check: () => void) {
    try {
      check();
    } catch (error) {
      firstError ??= { error };
    }
  }
}

const isPresent = (result: unknown) => result !== undefined && result !== null;

/**
 * The dependencies of steps among which some need the user's approval: nothing after such a step begins
 * before it, and it waits for everything before it.
 */
export function barrierDependencies<S extends Step>(
  steps: readonly S[],
  dependencies: (step: S) => readonly string[],
  isBarrier: (step: S) => boolean,
): Map<string, string[]> {
  const table = new Map<string, string[]>();
  let lastBarrier: string[] = [];
  for (const step of inOrder(steps, dependencies)) {
    const everythingBefore = isBarrier(step) ? table.keys() : [];
    table.set(step.id, [...new Set([...dependencies(step), ...lastBarrier, ...everythingBefore])]);
    if (isBarrier(step)) lastBarrier = [step.id];
  }
  return table;
}

function inOrder<S extends Step>(steps: readonly S[], dependencies: (step: S) => readonly string[]): S[] {
  const waiting = [...steps];
  const placed = new Set<string>();
  const ordered: S[] = [];
  while (waiting.length) {
    const next = waiting.findIndex((step) => dependencies(step).every((id) => placed.has(id)));
    if (next < 0) throw new Error('Step dependencies could not be resolved.');
    const [step] = waiting.splice(next, 1) as [S];
    placed.add(step.id);
    ordered.push(step);
  }
  return ordered;
}
