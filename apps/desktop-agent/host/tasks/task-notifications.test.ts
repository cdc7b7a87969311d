import { expect, it, vi } from 'vitest';
import type { Notifications } from '#shell/types/index.ts';
import { createTaskNotifier } from './task-notifications.ts';

it('announces a task once, and again only when that could not be shown', async () => {
  const show = vi
    .fn()
    .mockRejectedValueOnce(new Error('No service.'))
    .mockResolvedValue({ ok: true, value: { on() {} } });
  const notify = createTaskNotifier(
    { supported: true, show } as Partial<Notifications> as Notifications,
    () => {},
  );
  const answers = [];
  for (const taskId of ['short', 'task-0001', 'task-0001', 'task-0001'])
    answers.push(await notify({ taskId }));
  expect(answers).toEqual([
    { ok: false },
    { ok: false },
    { ok: true, placement: 'native' },
    { ok: true, duplicate: true },
  ]);
});
