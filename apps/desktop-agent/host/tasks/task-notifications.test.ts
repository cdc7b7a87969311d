import { expect, it, vi } from 'vitest';
import type { Notifications } from '#shell/types/index.ts';
import { createTaskNotifier } from './task-notifications.ts';

it('announces a task and each of its approvals once, and again only when that could not be shown', async () => {
  const show = vi
    .fn()
    .mockRejectedValueOnce(new Error('No service.'))
    .mockResolvedValue({ ok: true, value: { on() {} } });
  const notify = createTaskNotifier(
    { supported: true, show } as Partial<Notifications> as Notifications,
    () => {},
    () => true,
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

  const asking = { taskId: 'task-0001', approvalToken: 'first' };
  expect(await notify({ ...asking, isOnScreen: true })).toEqual({ ok: true });
  expect(await notify(asking)).toEqual({ ok: true, placement: 'native' });
  expect(await notify({ ...asking, approvalToken: 'second' })).toEqual({ ok: true, placement: 'native' });
  expect(await notify(asking)).toEqual({ ok: true, duplicate: true });
});
