import { ignoreGone } from '../engine/errors.ts';
import { WORLD } from '../pages/page-program.ts';
import type { LiveView } from './live-view.ts';

/**
 * Calls a function in each new document before any script of its own runs, until one at such an address is the page.
 */
export async function callUntil<Args extends unknown[]>(
  live: LiveView,
  isLast: (url: string) => boolean,
  script: (...args: Args) => void,
  args: Args,
): Promise<void> {
  const { session } = live;
  const added = session.send('Page.addScriptToEvaluateOnNewDocument', {
    source: `(${script})(...${JSON.stringify(args)})`,
    worldName: WORLD,
  });
  const off = live.events.on('committed', ({ mainFrame, url }) => {
    if (!mainFrame || !isLast(url)) return;
    off();
    added
      .then(({ identifier }) => session.send('Page.removeScriptToEvaluateOnNewDocument', { identifier }))
      .catch(ignoreGone);
  });
  await added;
}
