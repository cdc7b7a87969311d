import { createEmitter } from '../engine/emitter.ts';
import type { FramePages } from '../internals.ts';
import type { NotificationOptions, Notifications, Outcome, ShownNotification } from '../types/index.ts';
import { closeNotice, nextNoticeEvent, showNotice } from './notifications.in-page.ts';

interface NotificationEvents {
  shown: undefined;
  clicked: undefined;
  closed: undefined;
  failed: { readonly message: string };
}

/** The system's notifications. The engine shows them, with the system's own service where there is one. */
export function createNotifications(framePages: FramePages): Notifications {
  let lastId = 0;

  async function show(options: NotificationOptions): Promise<Outcome<ShownNotification>> {
    const { title, body = '', icon, silent = false } = options;
    const id = `notice-${++lastId}`;
    const events = createEmitter<NotificationEvents>();
    try {
      const page = framePages.any();
      const image = icon ? `data:image/png;base64,${Buffer.from(icon).toString('base64')}` : '';
      if (!(await page.call(showNotice, id, { title, body, silent, image })))
        return { ok: false, code: 'denied', message: 'The system does not let notifications be shown.' };

      const follow = async () => {
        for (;;) {
          // A notification goes with the window that it came from.
          const event = await page.call(nextNoticeEvent, id).catch(() => 'closed' as const);
          if (event === 'failed') events.emit('failed', { message: 'The system did not show it.' });
          else events.emit(event, undefined);
          if (event === 'closed' || event === 'failed') return;
        }
      };
      // Whoever gets the notification can listen first.
      setImmediate(() => void follow());
      return {
        ok: true,
        value: Object.freeze({
          on: events.on,
          close: () => page.call(closeNotice, id).catch(() => {}),
        }),
      };
    } catch (error) {
      return {
        ok: false,
        code: 'unavailable',
        message: error instanceof Error ? error.message : String(error),
      };
    }
  }

  return Object.freeze({ supported: true, show });
}
