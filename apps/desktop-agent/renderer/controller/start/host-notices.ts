import type { Disposer } from '../../contracts/core/page-lifetime.ts';
import { feature } from '../feature.ts';

/** Shows what the host has to tell. It waits for the first screen, whose own notices would take its place. */
export function showHostNotices(): Disposer {
  const host = window.orvanBrowser;
  const { ready } = window.OrvanShellPresentation;
  const stop = host?.onNotice?.((notice) => void ready.then(() => feature('toast').show(notice)));
  const stopLater = host?.onLaterNotice?.(
    (notice) => void ready.then(() => feature('toast').showLater(notice)),
  );
  const stopLasting = host?.onLastingNotice?.(
    (notice) => void ready.then(() => feature('toast').showLater(notice, { lasts: true })),
  );
  return () => {
    stop?.();
    stopLasting?.();
    stopLater?.();
  };
}
