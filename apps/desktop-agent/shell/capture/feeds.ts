import { createSequence } from '#shared/sequence.ts';
import type { EngineAccess, FramePage, FramePages } from '../internals.ts';
import type { DesktopSource, PageView, PictureFeed, ShellWindow, SoundSlice } from '../types/index.ts';
import { markWindow } from '../x11/sources.ts';
import { closeDesktopFeed, nextDesktopPicture, openDesktopFeed } from './desktop-feed.in-page.ts';

/** Things that one side makes and the other takes, in their order. */
export interface Feed<Value> {
  /** Waits for the next one; undefined when there will be none. */
  next(): Promise<Value | undefined>;
  end(): void;
}

interface OpenFeed<Value> extends Feed<Value> {
  readonly ended: boolean;
  put(value: Value): void;
}

/** The largest pictures: JPEGs no larger than a common television. */
const MOST = { maxWidth: 1920, maxHeight: 1080 };
const QUALITY = 80;

/**
 * Values that one side hands on as they come, and the other reads. With `latest` a slow reader gets only the newest.
 */
function createFeed<Value>(latest: boolean, stop: () => void): OpenFeed<Value> {
  const ready: Value[] = [];
  let waiting: ((value: Value | undefined) => void) | undefined;
  let ended = false;
  return {
    get ended() {
      return ended;
    },
    put(value) {
      if (latest) ready.length = 0;
      ready.push(value);
      waiting?.(ready.shift());
      waiting = undefined;
    },
    next() {
      const value = ready.shift();
      if (value || ended) return Promise.resolve(value);
      return new Promise((resolve) => {
        waiting = resolve;
      });
    },
    end() {
      if (ended) return;
      ended = true;
      waiting?.(undefined);
      stop();
    },
  };
}

/** What a view shows, also when the person does not see it. */
export async function watchView(engine: EngineAccess, view: PageView): Promise<PictureFeed> {
  const { root } = engine.connection;
  let sessionId = '';
  const release = await view.keepRendering();
  const offClosed = view.on('closed', () => feed.end());
  const feed = createFeed<Uint8Array>(true, () => {
    release();
    offClosed();
    root.send('Target.detachFromTarget', { sessionId }).catch(() => {});
  });

  /**
   * Has the page's target send its pictures. The page gets another target when its view moves to another
   * window.
   */
  async function follow(): Promise<void> {
    // A session of its own: others may be watching the page as well.
    ({ sessionId } = await root.send('Target.attachToTarget', { targetId: view.targetId, flatten: true }));
    const session = engine.connection.session(sessionId);
    session.on('Page.screencastFrame', ({ data, sessionId: frame }) => {
      session.send('Page.screencastFrameAck', { sessionId: frame }).catch(() => {});
      feed.put(new Uint8Array(Buffer.from(data, 'base64')));
    });
    session.gone.catch(() => (feed.ended ? undefined : follow().catch(feed.end)));
    await session.send('Page.startScreencast', { format: 'jpeg', quality: QUALITY, ...MOST });
  }

  try {
    await follow();
  } catch (error) {
    feed.end();
    throw error;
  }
  return feed;
}

export function listenToView(view: PageView): Feed<SoundSlice> {
  const recording = view.recordSound({ slice: (slice) => feed.put(slice) });
  const feed = createFeed<SoundSlice>(false, () => {
    offClosed();
    void recording.stop();
  });
  const offClosed = view.on('closed', () => feed.end());
  return feed;
}

/**
 * A screen or a window of the desktop. Only our frame pages may capture those. The engine asks nobody: it takes a
 * screen, or the window that it finds marked.
 */
export function createDesktopWatch(framePages: FramePages, mark: string, onX11: boolean) {
  const inTurn = createSequence();
  let lastId = 0;
  const open = new Map<number, { readonly sourceId: string; readonly page: FramePage }>();

  async function watch(source: DesktopSource, window?: ShellWindow): Promise<PictureFeed> {
    const id = ++lastId;
    const isScreen = source.id.startsWith('screen:');
    // Without X11 the person chooses the window afterwards, so two are seldom the same.
    const isSame = (one: { sourceId: string; page: FramePage }) =>
      one.sourceId === source.id && (onX11 || isScreen) && !one.page.window.state.closed;
    const [like, running] = [...open].find(([, one]) => isSame(one)) ?? [null];
    const page = running?.page ?? framePages.any(window?.state.visible ? window : undefined);
    const unmark = onX11 && !isScreen ? await markWindow(source.id, mark) : undefined;
    try {
      const label = await page.call(openDesktopFeed, id, like, isScreen, MOST, QUALITY / 100);
      // The engine must not have taken another one, say because the window has just closed.
      if (unmark && !label.startsWith(`${source.id}:`)) throw new Error('The window is gone.');
    } catch (error) {
      await page.call(closeDesktopFeed, id).catch(() => {});
      throw error;
    } finally {
      await unmark?.();
    }
    open.set(id, { sourceId: source.id, page });
    return {
      async next() {
        const picture = await page.call(nextDesktopPicture, id).catch(() => undefined);
        return picture ? new Uint8Array(Buffer.from(picture, 'base64')) : undefined;
      },
      end() {
        open.delete(id);
        const close = () => page.call(closeDesktopFeed, id);
        // Whoever is just beginning to watch the same takes it over first: right after its end the engine may give none.
        // Without X11 a beginning may wait for the person.
        (onX11 ? inTurn(close) : close()).catch(() => {});
      },
    };
  }

  /** One after another: there is only one mark. */
  return (source: DesktopSource, window?: ShellWindow): Promise<PictureFeed> =>
    inTurn(() => watch(source, window));
}
