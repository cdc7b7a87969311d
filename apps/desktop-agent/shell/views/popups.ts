import { ignoreGone } from '../engine/errors.ts';
import type { EngineAccess, PageSessions } from '../internals.ts';
import type { PageView, ShellWindow, ViewOptions, WindowOpenRequest, Windows } from '../types/index.ts';
import type { ReportedNewWindow } from '../windows/frame-page.in-page.ts';
import type { Popup } from './births.ts';
import { tellMissedDocument } from './life.ts';
import type { LiveView } from './live-view.ts';
import { isWriting } from './writing.ts';

export interface Popups {
  /** A page wants another window; the frame page holds it until it is answered. */
  wanted(opener: LiveView, question: number, request: ReportedNewWindow): Promise<void>;
  readonly postpone: PageSessions['postponeDocument'];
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

/** A page that another page opened, until it is a view or gone. */
interface NewPage {
  readonly targetId: string;
  /** Undefined once it is known which question is about it. */
  openerId: string | undefined;
  /** The address that it asked for and that has not been fetched. */
  postponed: string | undefined;
}

/**
 * Turns the pages that pages open into views.
 *
 * The engine sends such a page's first request without waiting for anybody, and takes no scripts for it until that
 * navigation is over. So the request gets an empty document without leaving the computer, and once the page is ready
 * it is reloaded: the engine then sends the same request, with its method and body and as coming from the opener's
 * site. Loading the address instead would pass a strange site's request off as one that the person typed.
 */
export function createPopups({ engine, windows, create }: PopupParts): Popups {
  /** The pages that other pages opened, by target, the oldest first. */
  const pages = new Map<string, NewPage>();

  engine.onStart(({ root }) => {
    root.on('Target.targetCreated', ({ targetInfo: { targetId, openerId } }) => {
      if (openerId !== undefined) pages.set(targetId, { targetId, openerId, postponed: undefined });
    });
    root.on('Target.targetDestroyed', ({ targetId }) => pages.delete(targetId));
  });

  function postpone(targetId: string, url: string): boolean {
    const page = pages.get(targetId);
    if (page) page.postponed = url;
    return page !== undefined;
  }

  /**
   * Finds the page that a question is about. The engine asks in the order in which it made the pages. One
   * opened with the middle button names no opener.
   */
  function claim(opener: LiveView): NewPage | undefined {
    const page = [...pages.values()].find(({ openerId }) => openerId === opener.targetId);
    if (page) page.openerId = undefined;
    return page;
  }

  async function wanted(opener: LiveView, question: number, request: ReportedNewWindow): Promise<void> {
    const { link, window } = opener.own;
    const { partition } = opener.options;
    const page = claim(opener);
    const { url, name, disposition, width, height } = request;
    const answer = await opener.posts.windowOpen.ask({
      url,
      disposition: DISPOSITIONS[disposition] ?? 'foreground-tab',
      frameName: name,
      popup: disposition === 'new_popup',
      size: width > 0 && height > 0 ? { width, height } : undefined,
      whileWriting: isWriting(window),
    });
    if (page && answer.action === 'adopt' && answer.options.window === window) {
      const live = await create({ ...answer.options, partition }, { question, targetId: page.targetId });
      await handOver(live, page, answer.created);
      return;
    }

    await link.command('answer', question, false).catch(ignoreGone);
    if (answer.action === 'deny') return;
    const view =
      answer.action === 'adopt'
        ? (await create({ ...answer.options, partition })).view
        : await openWindow({ ...answer.options, page: { ...answer.options.page, partition } });
    answer.created(view);
    await view.load(url, { referrer: opener.state.current.url });
  }

  async function handOver(live: LiveView, page: NewPage, created: (view: PageView) => void): Promise<void> {
    pages.delete(page.targetId);
    created(live.view);
    // Answered when no navigation is under way, so the empty document is there by then.
    const { frameTree } = await live.session.send('Page.getFrameTree');
    if (page.postponed === undefined) return tellMissedDocument(live, frameTree.frame);
    live.gate.expect(page.postponed);
    await live.view.reload();
  }

  async function openWindow(options: Parameters<Windows['open']>[0]): Promise<PageView> {
    const window: ShellWindow = await windows().open(options);
    return window.page;
  }

  return Object.freeze({ wanted, postpone });
}
