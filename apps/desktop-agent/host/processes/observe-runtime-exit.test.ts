/*
 * Starts real Node children and checks what `observeRuntimeExit` tells of their end. `run` spawns
 * a script with the fatal-failure module preloaded and resolves with the reported exit and the
 * number of callbacks. The scripts throw, import a missing module, write records to descriptor 4
 * by hand, or leave another process holding that pipe. The tests run side by side, so `run` keeps
 * the child and the count local to the call.
 */
import { spawn } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';

import { observeRuntimeExit, type RuntimeExit } from './observe-runtime-exit.ts';

const diagnostics = new URL('../../common/fatal-failure/start.ts', import.meta.url).href;
const profiles = new URL('../../common/local-profile.ts', import.meta.url).href;

/** Runs a script as the runtime is run and tells how it ended. */
function run(script: string, drainTimeoutMs?: number): Promise<RuntimeExit & { reports: number }> {
  // The fifth `stdio` entry becomes descriptor 4 in the child, the one `writeToPipe` writes to.
  // Ordinary output is ignored, so a failure can only be learned from that pipe.
  const child = spawn(process.execPath, ['--import', diagnostics, '--input-type=module', '--eval', script], {
    stdio: ['pipe', 'ignore', 'ignore', 'ignore', 'pipe'],
    cwd: fileURLToPath(new URL('.', import.meta.url)),
  });
  let reports = 0;
  return new Promise((resolve) => {
    observeRuntimeExit(
      child,
      (exit) => {
        reports += 1;
        // A process that inherited this stdin sees it end and can exit; otherwise the one left
        // behind in the last test would outlive it.
        child.stdin?.end();
        // Resolving one turn later lets a second callback in the same turn still be counted.
        setImmediate(() => resolve({ ...exit, reports }));
      },
      { drainTimeoutMs },
    );
  });
}

const line = (record: object) => `ORVAN_RUNTIME_FATAL ${JSON.stringify(record)}\n`;
const writeToPipe = (...texts: string[]) =>
  `import { writeSync } from 'node:fs'; for (const text of ${JSON.stringify(texts)}) writeSync(4, text);`;

test.concurrent('a runtime that dies of an error tells where in our code, and not what it said', async () => {
  // The timer throws outside the module's own evaluation, so the error arrives as an uncaught
  // exception.
  const exit = await run(`
    const { localProfileRoot } = await import(${JSON.stringify(profiles)});
    function secretPlan() { localProfileRoot('/', 'secret words'); }
    setTimeout(secretPlan);`);

  expect(exit).toMatchObject({ code: 1, signal: null, reports: 1 });
  expect(exit.failure).toMatchObject({ origin: 'uncaughtException', type: 'Error', code: null });
  expect(exit.failure!.frames[0]).toEqual({
    file: 'apps/desktop-agent/common/local-profile.ts',
    line: expect.any(Number),
    column: expect.any(Number),
  });
  // Both the function name `secretPlan` and the argument hold the word, so neither may get
  // through.
  expect(JSON.stringify(exit.failure)).not.toContain('secret');
});

test.concurrent('a module that cannot be loaded is told by its code', async () => {
  const { failure } = await run(`import './missing.ts';`);
  expect(failure).toMatchObject({ code: 'ERR_MODULE_NOT_FOUND', frames: [] });
});

test.concurrent('only the first sound record counts, whatever else was written', async () => {
  const origin = 'unhandledRejection';
  const frame = { file: 'shared/a.ts', line: 1, column: 1 };
  // In turn: no prefix, an origin that is not accepted, a line over 4096 characters, broken JSON,
  // then a good record cut at character 30. The reader keeps the first part until the newline
  // arrives. The RangeError is sound too, but comes second.
  const { code, failure } = await run(
    writeToPipe(
      'noise\n',
      line({ origin: 'elsewhere' }),
      line({ origin, padding: 'x'.repeat(5000) }),
      'ORVAN_RUNTIME_FATAL {\n',
      line({ origin, type: 'TypeError', message: 'private', frames: [frame] }).slice(0, 30),
      line({ origin, type: 'TypeError', message: 'private', frames: [frame] }).slice(30),
      line({ origin, type: 'RangeError' }),
    ),
  );
  // The script itself ends normally, so a failure is reported from the pipe whatever the exit
  // code.
  expect(code).toBe(0);
  expect(failure).toEqual({ origin, type: 'TypeError', code: null, frames: [frame] });
});

test.concurrent('a process left behind with the pipe open does not hold up the report', async () => {
  const exit = await run(
    `import { spawn } from 'node:child_process';
     const left = spawn(process.execPath, ['--eval', 'process.stdin.resume()'],
       { stdio: ['inherit', 'ignore', 'ignore', 'ignore', 4] });
     left.on('spawn', () => process.kill(process.pid, 'SIGKILL'));`,
    20,
  );
  // The process left behind keeps descriptor 4 open, so `close` does not come and the 20 ms drain
  // timeout has to finish the report.
  expect(exit).toMatchObject({ code: null, signal: 'SIGKILL', failure: null, reports: 1 });
});
