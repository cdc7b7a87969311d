/*
 * Tries the harness's helpers for waiting, inspecting and quitting, the latter two on real Node
 * processes. Those tests start an idle child with its inspector on a free port, connect to it,
 * evaluate expressions in there and end the child in a finally block, so that a failed expectation
 * leaves no process behind.
 */
import { spawn } from 'node:child_process';
import { expect, test } from 'vitest';

import { findFreePort } from '#common/network/free-port.ts';
import { untilPaused } from '../macos/prepare-host.ts';
import { inspector } from './inspector.ts';
import { quitNormally, terminate } from './launch.ts';
import { wait } from './wait.ts';

/**
 * The interval keeps the child's event loop busy; without it the child would end by itself before
 * anything could connect.
 */
const IDLE = ['-e', 'setInterval(() => {}, 1000)'];

test('waiting ends with the first success, or tells what the last attempt said', async () => {
  let attempts = 0;
  const succeedLate = () => {
    attempts += 1;
    if (attempts < 3) throw new Error(`attempt ${attempts}`);
    return attempts;
  };
  expect(await wait(succeedLate, 'Third time', 60_000)).toBe(3);

  // The count goes on from 3, so this fails first with "attempt 4". Comparing with the final count
  // shows that the message comes from the last attempt.
  const failing = async () => {
    attempts += 1;
    throw new Error(`attempt ${attempts}`);
  };
  const failure = await wait(failing, 'Never', 600).catch((error: Error) => error.message);
  expect(failure).toBe(`Never: attempt ${attempts}`);
});

test('an inspected process evaluates, tells its failures, and holds nobody up', async () => {
  const port = await findFreePort();
  const child = spawn(process.execPath, [`--inspect=127.0.0.1:${port}`, ...IDLE], { stdio: 'ignore' });
  try {
    const link = await inspector(port, { timeoutMs: 60_000 });
    expect(await link.eval('Promise.resolve({ pid: process.pid })')).toEqual({ pid: child.pid });
    expect(await link.eval('undefined')).toBeUndefined();
    await expect(link.eval('Promise.reject(new Error("no such tab"))')).rejects.toThrow('no such tab');
    await expect(link.command('No.such')).rejects.toThrow("'No.such' wasn't found");

    // A second connection to the same child, with its own limit of 100 ms for each command; the
    // first one has none and would wait for this promise forever.
    const hasty = await inspector(port, { timeoutMs: 60_000, commandTimeoutMs: 100 });
    const never = hasty.eval('new Promise(() => {})');
    await expect(never).rejects.toThrow('Inspector timeout: Runtime.evaluate');
    hasty.close();

    // The timer lets the evaluation answer before the child exits; void keeps the timer object out
    // of that answer.
    const ask = () => link.eval('void setTimeout(() => process.exit(4))');
    await expect(quitNormally(child, { ask, leave: link.close }, 60_000, 'Too late')).rejects.toThrow(
      'quit with status 4',
    );
    await expect(link.eval('1')).rejects.toThrow('closed');
  } finally {
    await terminate(child);
  }
});

test('a paused process goes on when the debugger is turned off, and its promises are waited for', async () => {
  const port = await findFreePort();
  const child = spawn(process.execPath, [`--inspect-brk=127.0.0.1:${port}`, ...IDLE], { stdio: 'ignore' });
  try {
    const link = await inspector(port, { timeoutMs: 60_000 });
    // While paused, evaluations don't wait for promises. Turning the debugger off must reset that,
    // or the next one would not yield 'value'.
    await untilPaused(link, 60_000);
    await link.command('Debugger.disable');
    expect(await link.eval('Promise.resolve("value")')).toBe('value');
    link.close();
  } finally {
    await terminate(child);
  }
});
