/** These run in the frame page, which keeps its notifications by their ids. */

export type NoticeEvent = 'shown' | 'clicked' | 'closed' | 'failed';

interface Notice {
  readonly notification: Notification;
  readonly told: NoticeEvent[];
  wake: () => void;
}

type NoticeScope = { shellNotices?: Map<string, Notice> };

export function showNotice(
  id: string,
  { title, body, silent, image }: { title: string; body: string; silent: boolean; image: string },
): boolean {
  if (Notification.permission !== 'granted') return false;
  const scope = globalThis as NoticeScope;
  scope.shellNotices ??= new Map();
  const notification = new Notification(title, { tag: id, body, silent, ...(image && { icon: image }) });
  const notice: Notice = { notification, told: [], wake: () => {} };
  const events = { show: 'shown', click: 'clicked', close: 'closed', error: 'failed' } as const;
  for (const [name, event] of Object.entries(events))
    notification.addEventListener(name, () => {
      notice.told.push(event);
      notice.wake();
    });
  scope.shellNotices.set(id, notice);
  return true;
}

export async function nextNoticeEvent(id: string): Promise<NoticeEvent> {
  const notices = (globalThis as NoticeScope).shellNotices;
  const notice = notices?.get(id);
  if (!notice) return 'closed';
  if (notice.told.length === 0)
    await new Promise<void>((resolve) => {
      notice.wake = resolve;
    });
  const event = notice.told.shift() ?? 'closed';
  if (event === 'closed' || event === 'failed') notices?.delete(id);
  return event;
}

export function closeNotice(id: string): void {
  (globalThis as NoticeScope).shellNotices?.get(id)?.notification.close();
}
