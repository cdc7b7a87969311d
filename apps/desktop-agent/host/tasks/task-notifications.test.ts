import { expect, it, vi } from 'vitest';
import type { Notifications } from '#shell/types/index.ts';
import { createTaskNotifier } from './task-notifications.ts';

it('announces a task and each of its approvals once, and again only when that could not be shown', async () => {
  const show = vi
    .fn()
    .mockRejectedValueOnce(new Error('No service.'))
    .mockResolvedValue({ ok: true, value: { on() {} } });
  const { notifyTask: notify } = createTaskNotifier(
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
  expect(await notify(asking, true)).toEqual({ ok: true, placement: 'native' });
  expect(await notify({ ...asking, approvalToken: 'second' }, true)).toEqual({
    ok: true,
    placement: 'native',
  });
  expect(await notify(asking, true)).toEqual({ ok: true, duplicate: true });
});

it('takes back what asks for an approval once that is decided, also while it is only about to be shown', async () => {
  const close = vi.fn(async () => {});
  const showing = Promise.withResolvers<void>();
  const show = vi.fn(async () => ({ ok: true, value: { on() {}, close } }));
  const { notifyTask, withdraw } = createTaskNotifier(
    { supported: true, show } as unknown as Notifications,
    () => {},
    () => true,
  );
  await notifyTask({ taskId: 'task-0001', approvalToken: 'first' }, true);
  expect(close).not.toHaveBeenCalled();
  withdraw('first');
  expect(close).toHaveBeenCalledOnce();

  show.mockImplementationOnce(async () => {
    await showing.promise;
    return { ok: true, value: { on() {}, close } };
  });
  const notified = notifyTask({ taskId: 'task-0001', approvalToken: 'second' }, true);
  withdraw('second');
  showing.resolve();
  await notified;
  expect(close).toHaveBeenCalledTimes(2);

  // Another window tells of it before the one in front, which shows it, can.
  const asking = { taskId: 'task-0001', approvalToken: 'shown' };
  const toldBehind = notifyTask(asking);
  await notifyTask({ ...asking, isOnScreen: true }, true);
  expect(await toldBehind).toEqual({ ok: true, duplicate: true });

  withdraw('third');
  await notifyTask({ taskId: 'task-0001', approvalToken: 'third' }, true);
  expect(show).toHaveBeenCalledTimes(2);
});
