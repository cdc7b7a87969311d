import { ignoreGone } from '../engine/errors.ts';
import type { Off } from '../types/index.ts';
import type { LiveView } from './live-view.ts';

/** Lets a page believe for a while that it has the keyboard. */
export function createPretence(live: LiveView): () => Promise<Off> {
  let pretending = 0;
  const pretend = (enabled: boolean) => live.session.send('Emulation.setFocusEmulationEnabled', { enabled });

  return async function pretendFocus() {
    live.pretenders++;
    let released = false;
    function release(): void {
      if (released) return;
      released = true;
      pretending--;
      // Where the person has left the page meanwhile, it tells of that now.
      live.pretenders--;
      if (pretending === 0) pretend(false).catch(ignoreGone);
    }
    pretending++;
    if (pretending === 1) await pretend(true).catch(ignoreGone);
    return release;
  };
}
