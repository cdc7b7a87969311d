import { PassThrough } from 'node:stream';
import { expect, test, vi } from 'vitest';

import { codedError } from '#shared/coded-error.ts';
import { installStdioGuards } from './stdio-guards.ts';

function guarded() {
  const stdout = new PassThrough();
  const stderr = new PassThrough();
  const printed = { log: vi.fn(), error: vi.fn() };
  const console = { ...printed };
  installStdioGuards({ stdout, stderr, console });
  return { stdout, stderr, printed, console };
}

test.each([
  ['a pipe', 'EPIPE'],
  ['a terminal', 'EIO'],
])('drops output to %s that nobody reads any more, on that stream only', (_, code) => {
  const { stdout, printed, console } = guarded();
  stdout.emit('error', codedError(code, 'closed'));
  console.log('lost');
  console.error('seen');
  expect(printed.log).not.toHaveBeenCalled();
  expect(printed.error).toHaveBeenCalledWith('seen');
  expect(() => stdout.emit('error', codedError('ERR_STREAM_DESTROYED', 'gone'))).not.toThrow();
});

test('lets real failures surface', () => {
  const { stderr, printed, console } = guarded();
  expect(() => stderr.emit('error', codedError('ENOSPC', 'disk full'))).toThrow('disk full');
  printed.log.mockImplementation(() => {
    throw codedError('EPIPE', 'broken pipe');
  });
  expect(() => console.log('first')).not.toThrow();
  console.log('second');
  expect(printed.log).toHaveBeenCalledTimes(1);
});
