import { ignoreGone } from '../pages/messages.ts';
import type { Off, ViewPlace } from '../types/index.ts';
import type { FrameViewPlace } from '../windows/frame-page.in-page.ts';
import type { LiveView } from './live-view.ts';

export interface OwnPlace extends Pick<ViewPlace, 'setBounds' | 'setVisible' | 'keepRendering'> {
  /** For the frame page, which lays the view out. */
  readonly current: FrameViewPlace;
}

/** Where a view lies and whether it paints. The window's own page fills it whatever its size. */
export function createPlace(live: () => LiveView, fill: boolean): OwnPlace {
  let painters = 0;

  function current(): FrameViewPlace {
    const { visible, bounds } = live().state.current;
    return { ...bounds, fill, show: visible ? 'visible' : painters > 0 ? 'unseen' : 'hidden' };
  }

  function apply(): Promise<void> {
    return live().own.link.command('place', live().key, current());
  }

  async function keepRendering(): Promise<Off> {
    const { state } = live();
    let released = false;
    painters++;
    if (!state.current.visible) await apply();
    return () => {
      if (released) return;
      released = true;
      painters--;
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
    async setVisible(visible: boolean) {
      if (live().state.change({ visible })) await apply();
    },
  });
}
