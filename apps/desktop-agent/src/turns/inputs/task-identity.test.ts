import { expect, test } from 'vitest';
import type { SaidMessage } from '#shared/turns/history.ts';
import type { Turn } from '../run/turn.ts';
import { taskIdentity } from './task-identity.ts';

test.each([
  ['initial', ['user']],
  ['follow_up', ['user', 'assistant', 'user']],
  ['follow_up', ['user', 'assistant']],
] as const)('a turn is %s after %j', (kind, roles) => {
  const conversation = roles.map((role): SaidMessage => ({ role, text: 'Hello' }));
  expect(taskIdentity({ threadId: 'thread' } as Turn, conversation).turnKind).toBe(kind);
});
