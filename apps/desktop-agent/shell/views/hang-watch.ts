import type { LiveView } from './live-view.ts';

const LOOK_EVERY_MS = 5_000;
const PATIENCE_MS = 10_000;

export interface HangWatch {
  /** To be called when a page asks something: it stands still then, and is well. */
  asking(live: LiveView): void;
  answered(live: LiveView): void;
  isAsking(live: LiveView): boolean;
}

/** Finds pages that hang. The engine does not tell, so those that can be seen are asked for a sign of life. */
export function createHangWatch(views: () => Iterable<LiveView>): HangWatch {
  const silentSince = new WeakMap<LiveView, number>();
  const asking = new WeakSet<LiveView>();

  setInterval(() => {
    for (const live of views()) look(live);
  }, LOOK_EVERY_MS).unref();

  function look(live: LiveView): void {
    const { visible, crashed, responsive } = live.state.current;
    if (!live.ready || crashed || asking.has(live)) return;
    // The silence of a slow server is not the page's.
    if (live.awaitsDocument) return void silentSince.delete(live);
    const since = silentSince.get(live);
    if (since !== undefined) {
      if (responsive && Date.now() - since >= PATIENCE_MS) tell(live, false);
      return;
    }
    if (!visible || !live.own.window.state.visible) return;
    silentSince.set(live, Date.now());
    const answer = () => {
      silentSince.delete(live);
      tell(live, true);
    };
    live.session.send('Runtime.evaluate', { expression: '0' }).then(answer, answer);
  }

  function tell(live: LiveView, responsive: boolean): void {
    if (live.state.change({ responsive }))
      live.events.emit(responsive ? 'responsive' : 'unresponsive', undefined);
  }

  return Object.freeze({
    asking(live: LiveView) {
      asking.add(live);
      silentSince.delete(live);
    },
    answered(live: LiveView) {
      asking.delete(live);
    },
    isAsking: (live: LiveView) => asking.has(live),
  });
}
