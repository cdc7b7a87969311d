import { expect, test } from 'vitest';

import { createNotifiedTasks } from './notified-tasks.ts';

test('announces a task once, for as long as it is remembered', () => {
  const tasks = createNotifiedTasks(2);
  expect([1, 2, 1, 3, 2, 1].map((id) => tasks.note(`task-${id}`))).toEqual([
    true,
    true,
    false,
    true,
    false,
    true,
  ]);
});
