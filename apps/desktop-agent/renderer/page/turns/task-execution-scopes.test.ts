/*
 * Exercises the registry of running turns through its public methods: replacing a turn, stopping
 * one, and ending a task in all its channels. Each test builds its own registry, so tokens and
 * entries don't carry over between tests.
 */
import { expect, it } from 'vitest';
import { TaskExecutionScopes } from './task-execution-scopes.ts';

it('lets a newer turn of a task end the one before, and nothing of that one end the newer', () => {
  const scopes = new TaskExecutionScopes();
  const first = scopes.start('task', 'workspace', { turnId: 'one' });
  // Without a channel this lands on 'workspace', the same slot as the first turn, and so replaces
  // it.
  const second = scopes.start('task');
  expect(first.controller.signal.reason).toMatchObject({
    name: 'AbortError',
    message: 'Superseded by a newer task turn',
  });
  expect(scopes.finish(first)).toBe(false);
  expect(scopes.isCurrent(second)).toBe(true);
  expect(second.controller.signal.aborted).toBe(false);
});

it('tells the stop of the user from every other end', () => {
  const scopes = new TaskExecutionScopes();
  const stopped = scopes.start('stopped');
  const left = scopes.start('left');
  // The second abort of 'left' finds no entry any more and answers false.
  expect([scopes.cancel('stopped'), scopes.abort('left'), scopes.abort('left')]).toEqual([true, true, false]);
  expect([stopped.lifecycle.cancelRequested, left.lifecycle.cancelRequested]).toEqual([true, false]);
  expect(left.controller.signal.reason.message).toBe('Stopped by user');
});

it('ends a task in all its channels at once', () => {
  const scopes = new TaskExecutionScopes();
  const entries = [scopes.start('task'), scopes.start('task', 'assistant')];
  const other = scopes.start('other');
  expect(scopes.abortTask('task')).toBe(true);
  expect(entries.every(({ controller }) => controller.signal.aborted)).toBe(true);
  expect(other.controller.signal.aborted).toBe(false);
  // The first call has removed both entries, so nothing is left to end.
  expect(scopes.abortTask('task')).toBe(false);
  expect(() => scopes.start('')).toThrow('Task execution requires a taskId.');
});
