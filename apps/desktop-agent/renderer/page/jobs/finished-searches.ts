// Searches that ran by themselves: the notice that one has finished, and the way to its result.
import type { Ask } from '../../contracts/jobs/contract.ts';

const POLL_MS = 30_000;

export async function openLatest(openTask: (taskId: string) => unknown, ask: Ask): Promise<void> {
  const { schedule } = await window.OrvanApi.json('/api/job-search/schedule', { cache: 'no-store' });
  if (schedule?.lastTaskId) return void (await openTask(schedule.lastTaskId));
  await ask({
    title: 'Scheduled Job Search',
    detail: 'No scheduled results yet. Set a daily or weekly schedule, or choose Find jobs to search now.',
    confirmLabel: 'OK',
  });
}

/** Each is told once; what could not be told, or not be ticked off, comes again with the next look. */
export function startNotifications(): () => void {
  let isLooking = false;

  async function look(): Promise<void> {
    const { notifications } = await window.OrvanApi.json('/api/job-search/schedule', { cache: 'no-store' });
    for (const { taskId, status, isEmpty } of notifications) {
      const done = isEmpty ? 'No job matches this time' : 'Your job matches are ready';
      const title = status === 'completed' ? done : 'Job search needs attention';
      const body = 'Open to review your scheduled search results.';
      const shown = await window.orvanBrowser?.notifyTask?.({ taskId, title, body });
      if (!shown?.ok) continue;
      await window.OrvanApi.json('/api/job-search/notifications/ack', { method: 'POST', body: { taskId } });
    }
  }

  function poll(): void {
    if (isLooking) return;
    isLooking = true;
    void look()
      .catch(() => {})
      .finally(() => {
        isLooking = false;
      });
  }

  poll();
  const timer = setInterval(poll, POLL_MS);
  return () => clearInterval(timer);
}
