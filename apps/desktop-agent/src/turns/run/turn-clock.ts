import {
  type CapabilityTiming,
  type RequestTimings,
  TURN_PHASES,
  type TurnPhase,
} from '#shared/turns/result.ts';
import type { StepTimings } from '../../hosted/access/step-timings.ts';

/** Knows where a turn's time went, in whole milliseconds. */
export interface TurnClock {
  /** The steps of getting access to the hosted service. Whoever takes one adds it. */
  readonly authorization: StepTimings;
  /** The core's calls of the hosted AI. */
  readonly aiCapabilities: CapabilityTiming[];
  /** Since the request came in. */
  elapsedMs(): number;
  /** Runs work on the account of a phase, also when it fails. */
  time<Result>(phase: TurnPhase, work: () => Result | Promise<Result>): Promise<Result>;
  /** Takes what other phases spent meanwhile off the phase. */
  timeAlone<Result>(phase: TurnPhase, work: () => Result | Promise<Result>): Promise<Result>;
  spentMs(phase: TurnPhase): number;
  timings(): RequestTimings;
}

export function createTurnClock(now: () => number = () => performance.now()): TurnClock {
  const startedAt = now();
  const authorization: StepTimings = [];
  const aiCapabilities: CapabilityTiming[] = [];
  const spent = new Map<TurnPhase, number>();
  const total = () => [...spent.values()].reduce((sum, ms) => sum + ms, 0);
  const spentMs = (phase: TurnPhase) => Math.max(0, Math.round(spent.get(phase) ?? 0));
  const elapsedMs = () => Math.round(now() - startedAt);

  async function measure<Result>(phase: TurnPhase, work: () => Result | Promise<Result>, alone: boolean) {
    const begin = now();
    const before = total();
    try {
      return await work();
    } finally {
      const others = alone ? total() - before : 0;
      spent.set(phase, (spent.get(phase) ?? 0) + now() - begin - others);
    }
  }

  return Object.freeze({
    authorization,
    aiCapabilities,
    elapsedMs,
    time: (phase, work) => measure(phase, work, false),
    timeAlone: (phase, work) => measure(phase, work, true),
    spentMs,
    timings: () => ({
      authorization,
      phases: TURN_PHASES.map((name) => ({ name, durationMs: spentMs(name) })),
      runtimeMs: spentMs('Browser runtime startup'),
      workflowMatchMs: spentMs('Workflow matching'),
      replayMs: spentMs('Recorded workflow replay'),
      localExecutionMs: spentMs('Local orchestration'),
      backendMs: spentMs('Backend workflow'),
      aiCapabilities,
      totalMs: elapsedMs(),
    }),
  } satisfies TurnClock);
}
