import { ignoreGone } from '../engine/errors.ts';
import type { EngineAccess } from '../internals.ts';
import type { PageView, ShellWindow, ViewOptions, WindowOpenRequest, Windows } from '../types/index.ts';
import type { ReportedNewWindow } from '../windows/frame-page.in-page.ts';
import { type Popup, showFirstAddress } from './births.ts';
import type { LiveView } from './live-view.ts';

export interface Popups {
  /** A page wants another window; the frame page holds it until it is answered. */
  wanted(opener: LiveView, question: number, request: ReportedNewWindow): Promise<void>;
}

export interface PopupParts {
  readonly engine: EngineAccess;
  readonly windows: () => Windows;
  readonly create: (options: ViewOptions, popup?: Popup) => Promise<LiveView>;
}

const DISPOSITIONS: Record<string, WindowOpenRequest['disposition']> = {
  new_background_tab: 'background-tab',
  new_window: 'new-window',
  new_popup: 'new-window',
};

export function createPopups({ engine, windows, create }: PopupParts): Popups {
  /** Pages that were opened by others and have no view yet, by their opener, the oldest first. */
  const unclaimed = new Map<string, string[]>();

  engine.onStart(({ root }) => {
    root.on('Target.targetCreated', ({ targetInfo: { targetId, openerId } }) => {
      if (openerId !== undefined) unclaimed.set(openerId, [...(unclaimed.get(openerId) ?? []), targetId]);
    });
    root.on('Target.targetDestroyed', ({ targetId }) => {
      unclaimed.delete(targetId);
      for (const [opener, targets] of unclaimed)
        if (targets.includes(targetId))
          unclaimed.set(
            opener,
            targets.filter((other) => other !== targetId),
          );
    });
  });

  function claim(opener: LiveView): string | undefined {
    const [first, ...rest] = unclaimed.get(opener.targetId) ?? [];
    unclaimed.set(opener.targetId, rest);
    return first;
  }

  async function wanted(opener: LiveView, question: number, request: ReportedNewWindow): Promise<void> {
    const { link, window } = opener.own;
    const targetId = claim(opener);
    const { url, name, disposition, width, height } = request;
    const answer = await opener.posts.windowOpen.ask({
      url,
      disposition: DISPOSITIONS[disposition] ?? 'foreground-tab',
      frameName: name,
      size: width > 0 && height > 0 ? { width, height } : undefined,
    });
    const staysHere = answer.action === 'adopt' && answer.options.window === window;
    const popup = staysHere &&
      targetId !== undefined && { question, targetId, url, referrer: opener.state.current.url };
    if (!popup) await link.command('answer', question, false).catch(ignoreGone);
    if (answer.action === 'deny') return;

    const { partition } = opener.options;
    if (popup && answer.action === 'adopt') {
      const live = await create({ ...answer.options, partition }, popup);
      answer.created(live.view);
      await showFirstAddress(live.session, popup);
      return;
    }
    const view =
      answer.action === 'adopt'
        ? (await create({ ...answer.options, partition })).view
        : await openWindow({ ...answer.options, page: { ...answer.options.page, partition } });
    answer.created(view);
    await view.load(url, { referrer: opener.state.current.url });
  }

  async function openWindow(options: Parameters<Windows['open']>[0]): Promise<PageView> {
    const window: ShellWindow = await windows().open(options);
    return window.page;
  }

  return Object.freeze({ wanted });
}
