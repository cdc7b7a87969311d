import { storageTrouble } from '#common/storage/storage-trouble.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { RuntimeStartupSnapshot, RuntimeStartupStage } from '#shared/processes/startup.ts';
import { createSingleFlight } from '#shared/single-flight.ts';

export interface RuntimeStartup {
  snapshot(): RuntimeStartupSnapshot;
  /** Starts an attempt or joins the one in progress; resolves with the status it ends in and never fails. */
  start(): Promise<RuntimeStartupSnapshot>;
  /** Tries again after a recoverable error and leaves every other state alone. */
  retry(): Promise<RuntimeStartupSnapshot>;
  /** Resolves when the runtime first becomes ready. */
  readonly ready: Promise<RuntimeStartupSnapshot>;
}

export interface StartupControls {
  starting(stage: RuntimeStartupStage, message?: string): RuntimeStartupSnapshot;
}

/** An error may say where it belongs and that trying again is pointless. */
type StartupError = Error & { stage?: string; code?: unknown; retryable?: boolean };

const STARTING_MESSAGE = 'Starting the local runtime';

/** Runs the bootstrap at most once at a time and tells how the start stands. */
export function createRuntimeStartupLifecycle({
  bootstrap,
  onTransition = () => {},
}: {
  bootstrap: (controls: StartupControls) => Promise<void>;
  onTransition?: (snapshot: RuntimeStartupSnapshot) => void;
}): RuntimeStartup {
  const ready = Promise.withResolvers<RuntimeStartupSnapshot>();
  let current = starting('server_listen', STARTING_MESSAGE);
  const attempt = createSingleFlight(run);

  const controls: StartupControls = Object.freeze({
    starting: (stage: RuntimeStartupStage, message = STARTING_MESSAGE) => move(starting(stage, message)),
  });

  return Object.freeze({ snapshot: () => current, start, retry, ready: ready.promise });

  function start(): Promise<RuntimeStartupSnapshot> {
    if (current.state === 'ready') return Promise.resolve(current);
    return attempt();
  }

  async function retry(): Promise<RuntimeStartupSnapshot> {
    if (current.state !== 'recoverable_error') return current;
    move(starting(current.stage, 'Retrying secure startup'));
    return start();
  }

  async function run(): Promise<RuntimeStartupSnapshot> {
    // Lets whoever started the attempt see it under way before it can fail.
    await new Promise(setImmediate);
    try {
      await bootstrap(controls);
    } catch (error) {
      return move(failed(error, current.stage));
    }
    move(READY);
    ready.resolve(current);
    return current;
  }

  function move(next: RuntimeStartupSnapshot): RuntimeStartupSnapshot {
    current = next;
    onTransition(next);
    return next;
  }
}

const READY: RuntimeStartupSnapshot = Object.freeze({
  ok: true,
  state: 'ready',
  stage: 'ready',
  retryable: false,
  code: null,
  message: 'The local runtime is ready',
});

function starting(stage: string, message: string): RuntimeStartupSnapshot {
  return Object.freeze({
    ok: false,
    state: 'starting',
    stage,
    retryable: true,
    code: 'RUNTIME_STARTING',
    message,
  });
}

function failed(error: unknown, currentStage: string): RuntimeStartupSnapshot {
  const { stage, code, retryable } = (error ?? {}) as Partial<StartupError>;
  const permanent = retryable === false;
  return Object.freeze({
    ok: false,
    state: permanent ? 'permanent_error' : 'recoverable_error',
    stage: stage || currentStage || 'bootstrap',
    retryable: !permanent,
    code: code ? String(code) : 'RUNTIME_BOOTSTRAP_FAILED',
    message:
      storageTrouble(error) || errorMessage(error) || String(error || 'The local runtime could not start.'),
  });
}
