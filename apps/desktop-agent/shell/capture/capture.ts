import { randomUUID } from 'node:crypto';
import { SHARED_WINDOW_MARK } from '../engine/launch.ts';
import type { Internals } from '../internals.ts';
import type {
  DesktopSource,
  DisplayCapture,
  DisplayCaptureAnswer,
  DisplayCaptureGrant,
  DisplayCaptureRequest,
  Frame,
  Messages,
  PageView,
  PictureFeed,
  Screens,
  Sender,
  ShellWindow,
  SoundSlice,
  SourceOptions,
} from '../types/index.ts';
import { createPost, type Post } from '../views/questions.ts';
import { usesX11 } from '../x11/client.ts';
import { listX11Sources } from '../x11/sources.ts';
import { answerDisplayMedia, type CaptureReply, CHANNELS } from './display-media.in-page.ts';
import { createDesktopWatch, type Feed, listenToView, watchView } from './feeds.ts';

/**
 * How long a page waits for the next picture or sound. A page that gets nothing new for so long asks again,
 * and so shows that it is still there.
 */
const NOTHING_NEW_MS = 1_000;
const PAGE_GONE_MS = 15_000;

export interface CaptureParts {
  readonly internals: Internals;
  readonly messages: Messages;
  readonly screens: Screens;
}

/** Null when nothing new comes in time. */
type Taker<Value> = () => Promise<Value | null | undefined>;

interface Running {
  readonly frame: Frame;
  readonly picture: Taker<Uint8Array>;
  readonly sound: Taker<SoundSlice> | undefined;
  end(): void;
  /** The page has asked for something. */
  heard(): void;
}

export function createDisplayCapture(parts: CaptureParts): DisplayCapture {
  const { internals, messages, screens } = parts;
  const { engine, framePages, sessions, options } = internals;
  const onX11 = !options.headless && usesX11();
  const running = new Map<string, Running>();
  const watched = new Map<PictureFeed, PageView>();
  const posts = new Map<string, Post<DisplayCaptureRequest, DisplayCaptureAnswer>>();
  const watchDesktop = createDesktopWatch(framePages, SHARED_WINDOW_MARK, onX11);

  async function sources(wanted: SourceOptions = {}): Promise<readonly DesktopSource[]> {
    const { kinds = ['screen', 'window'] } = wanted;
    if (options.headless) return [];
    const [display] = screens.displays;
    // The engine takes the first screen, and cannot be told to take another.
    const all = onX11
      ? await listX11Sources({ ...wanted, kinds })
      : [
          { id: 'screen:0', name: 'Entire screen' },
          { id: 'window:0', name: 'Choose a window…' },
        ];
    return all
      .filter(({ id }) => kinds.some((kind) => id.startsWith(kind)))
      .map((source) =>
        source.id.startsWith('screen:') && display ? { ...source, displayId: display.id } : source,
      );
  }

  messages.handle(CHANNELS.ask, async (sender, audio): Promise<CaptureReply> => {
    const { view, frame, origin } = sender;
    const post = posts.get(view.partition);
    // Asked in the world that the page's scripts cannot reach.
    const state = await frame.call(readRights, []);
    if (!post || !state.allowed) return refusal('Permission denied');
    if (!state.userGesture)
      return { error: 'InvalidStateError', message: 'getDisplayMedia() requires a click or a key press.' };
    const answer = await post.ask({
      ...sender,
      view,
      frame,
      origin,
      audio: audio === true,
      userGesture: true,
    });
    if ('refused' in answer)
      return refusal(answer.refused === 'by-person' ? 'Permission denied by user' : 'Permission denied');
    return begin(sender, answer).catch(() => ({
      error: 'NotReadableError',
      message: 'Could not start video source',
    }));
  });
  for (const kind of ['picture', 'sound'] as const)
    messages.handle(CHANNELS[kind], (sender, id) => {
      const one = find(sender, id);
      one?.heard();
      return one?.[kind]?.();
    });
  messages.on(CHANNELS.end, (sender, id) => find(sender, id)?.end());

  async function watch(source: PageView | DesktopSource, window?: ShellWindow): Promise<PictureFeed> {
    if (!isView(source)) return watchDesktop(source, window);
    const feed = await watchView(engine, source);
    watched.set(feed, source);
    return {
      next: feed.next,
      end() {
        watched.delete(feed);
        feed.end();
      },
    };
  }

  /** The capture of a document. Nobody gets pictures that were granted to another one. */
  function find({ frame }: Sender, id: unknown): Running | undefined {
    const one = running.get(String(id));
    return one?.frame === frame ? one : undefined;
  }

  async function begin(
    { view, frame }: Sender,
    { video, audio }: DisplayCaptureGrant,
  ): Promise<CaptureReply> {
    const id = randomUUID();
    const picture = await watch(video, view.window);
    const sound = audio && listenToView(audio);
    const offs = [view.on('closed', end), view.on('committed', ({ mainFrame }) => mainFrame && end())];
    let timer = setTimeout(end, PAGE_GONE_MS).unref();
    function end(): void {
      if (!running.delete(id)) return;
      clearTimeout(timer);
      for (const off of offs) off();
      picture.end();
      sound?.end();
    }
    running.set(id, {
      frame,
      picture: patient(picture),
      sound: sound && patient(sound),
      end,
      heard() {
        clearTimeout(timer);
        timer = setTimeout(end, PAGE_GONE_MS).unref();
      },
    });
    if (frame.detached || view.state.closed) end();
    if (isView(video)) return { id, label: video.state.title, surface: 'browser', sound: Boolean(sound) };
    const surface = video.id.startsWith('screen:') ? 'monitor' : 'window';
    return { id, label: video.name, surface, sound: Boolean(sound) };
  }

  return Object.freeze({
    watch: (source: PageView | DesktopSource) => watch(source),
    isWatched: (view: PageView) => [...watched.values()].includes(view),
    sources,
    answerRequest(partition, answer) {
      const known = posts.get(partition);
      const post = known ?? createPost<DisplayCaptureRequest, DisplayCaptureAnswer>({ refused: 'by-rule' });
      posts.set(partition, post);
      if (!known)
        sessions.addPartitionScript(partition, {
          source: `(connection) => (${answerDisplayMedia})(connection, ${JSON.stringify(CHANNELS)})`,
          world: 'page',
          frames: 'all',
          channels: Object.values(CHANNELS),
        });
      return post.fill(answer);
    },
  } satisfies DisplayCapture);
}

/** Takes from a feed, for a limited time. What comes too late is for the next one who asks. */
function patient<Value>(feed: Feed<Value>): Taker<Value> {
  let coming: Promise<Value | undefined> | undefined;
  return async () => {
    coming ??= feed.next();
    const { promise: late, resolve } = Promise.withResolvers<null>();
    const timer = setTimeout(resolve, NOTHING_NEW_MS, null);
    const next = await Promise.race([coming, late]);
    clearTimeout(timer);
    if (next !== null) coming = undefined;
    return next;
  };
}

const isView = (video: PageView | DesktopSource): video is PageView => 'targetId' in video;

const refusal = (message: string): CaptureReply => ({ error: 'NotAllowedError', message });

/** Whether the page may capture the display, and whether the person has just used it. Runs in the page. */
function readRights(): { allowed: boolean; userGesture: boolean } {
  type Policy = { allowsFeature(feature: string): boolean };
  const policy: Policy | undefined = Reflect.get(document, 'featurePolicy');
  return {
    allowed: isSecureContext && policy?.allowsFeature('display-capture') !== false,
    userGesture: navigator.userActivation.isActive,
  };
}
