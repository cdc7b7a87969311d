import { ignoreGone } from '../engine/errors.ts';
import type { Off, Opening, ViewPlace } from '../types/index.ts';
import type { FrameViewPlace } from '../windows/frame-page.in-page.ts';
import { isPdfViewer } from './find.ts';
import type { LiveView } from './live-view.ts';
import { clipAround } from './openings.ts';

export interface OwnPlace
  extends Pick<ViewPlace, 'setBounds' | 'setVisible' | 'setOpenings' | 'keepRendering'> {
  /** Where the view lies, for the frame page, which lays it out. */
  readonly current: FrameViewPlace;
}

/** Longer than a machine with much to do takes. */
const PDF_DRAWS_WITHIN_MS = 20_000;
const ASK_WINDOW_EVERY_MS = 200;

/**
 * How many unanswered questions count as many. Often only the next question gets the one before it answered.
 * So on a busy machine, where many wait, they become rare, but never stop: then none of them would be
 * answered any more.
 */
const MANY_UNANSWERED = 20;
const ASK_BUSY_WINDOW_EVERY_MS = 1_000;

/** Where a view lies and whether it paints. The window's own page fills it whatever its size. */
export function createPlace(live: () => LiveView, fill: boolean): OwnPlace {
  let painters = 0;
  let openings: readonly Opening[] = [];
  let letWindowRest = () => {};
  /** What a hidden view was told for the first of those who have it paint; the others need tell it nothing more. */
  let painting = Promise.resolve();

  function current(): FrameViewPlace {
    const { visible, bounds } = live().state.current;
    const show = visible ? 'visible' : painters > 0 ? 'unseen' : 'hidden';
    return { ...bounds, fill, clipPath: clipAround(openings), show };
  }

  function apply(): Promise<void> {
    return live().own.link.command('place', live().key, current());
  }

  async function keepRendering(): Promise<Off> {
    const { state } = live();
    let released = false;
    painters++;
    if (painters === 1) letWindowRest = keepWindowPainting(live);
    if (!state.current.visible) {
      painting = painters === 1 ? apply() : painting.catch(apply);
      await painting;
    }
    return () => {
      if (released) return;
      released = true;
      painters--;
      if (painters > 0) return;
      letWindowRest();
      if (!state.current.visible && !state.current.closed) apply().catch(ignoreGone);
    };
  }

  return Object.freeze({
    get current() {
      return current();
    },
    keepRendering,
    async setBounds(bounds: FrameViewPlace) {
      if (live().state.change({ bounds })) await apply();
    },
    async setOpenings(given: readonly Opening[]) {
      if (given.length === 0 && openings.length === 0) return;
      openings = given;
      await apply();
    },
    async setVisible(visible: boolean) {
      if (!live().state.change({ visible })) return;
      // Hidden before it has drawn its pages, the engine's viewer would never show them.
      if (!visible && live().frames.all.some(isPdfViewer))
        setTimeout(await keepRendering(), PDF_DRAWS_WITHIN_MS).unref();
      // Also then: whoever had it paint already, told it so before it was shown and hidden again.
      await apply();
    },
  });
}

/**
 * Keeps a minimised window painting. It and its views paint nothing unless somebody keeps asking both the
 * window and the view for a picture. Either alone is answered late or never.
 */
function keepWindowPainting(live: () => LiveView): Off {
  let unanswered = 0;
  let lastAsked = 0;
  async function ask(): Promise<void> {
    const { own, session, ready } = live();
    if (!ready || own.window.state.visible) return;
    const now = performance.now();
    if (unanswered >= MANY_UNANSWERED && now - lastAsked < ASK_BUSY_WINDOW_EVERY_MS) return;
    lastAsked = now;
    unanswered++;
    const clip = { x: 0, y: 0, width: 1, height: 1, scale: 1 };
    await Promise.allSettled([
      own.link.session.send('Page.captureScreenshot', { format: 'jpeg', clip }),
      session.send('Page.captureScreenshot', { format: 'jpeg', quality: 1 }),
    ]);
    unanswered--;
  }
  ask().catch(ignoreGone);
  const timer = setInterval(() => ask().catch(ignoreGone), ASK_WINDOW_EVERY_MS).unref();
  return () => clearInterval(timer);
}
