import type { Disposer } from '../../contracts/core/page-lifetime.ts';
import { feature } from '../feature.ts';

/** Shows what the host has to tell. It waits for the first screen, whose own notices would take its place. */
export function showHostNotices(): Disposer {
  const stop = window.orvanBrowser?.onNotice?.(async (notice) => {
    await window.OrvanShellPresentation.ready;
    feature('toast').show(notice);
  });
  return () => stop?.();
}
