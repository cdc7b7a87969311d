/*
 * Listens for clicks on three buttons and sends each to the host. Full-screen state comes in two
 * ways, as pushed events and as one query at the start, and both end in the same patch of the
 * buttons.
 */
import type { PageLifetime } from '../../contracts/core/page-lifetime.ts';

/** Makes the window buttons of macOS act on the window, and keeps them up with its full screen. */
export function bindWindowControls(lifetime: PageLifetime): void {
  const host = window.orvanBrowser;
  // Without a host, or on another platform, nothing is bound.
  if (host?.platform !== 'darwin') return;
  const controls = window.OrvanRenderer.surfaceState('windowControls');

  function applyWindowFullScreen(fullScreen: boolean): void {
    const label = fullScreen ? 'Exit Full Screen' : 'Enter Full Screen';
    controls.patch('mac-window-minimize', { disabled: fullScreen });
    controls.patch('mac-window-maximize', { title: label, 'aria-label': label });
  }

  lifetime.add(controls.on('mac-window-close', 'click', () => host.closeWindow?.()));
  lifetime.add(controls.on('mac-window-minimize', 'click', () => host.minimizeWindow?.()));
  lifetime.add(controls.on('mac-window-maximize', 'click', () => host.toggleMaximizeWindow?.()));

  // An event may overtake the answer to getWindowState. That answer is then the older one and must
  // not overwrite the event's state.
  let hasHeard = false;
  const stop = host.onWindowState?.(({ fullScreen }) => {
    hasHeard = true;
    applyWindowFullScreen(fullScreen);
  });
  if (stop) lifetime.add(stop);
  host.getWindowState?.().then(
    ({ fullScreen }) => hasHeard || applyWindowFullScreen(fullScreen),
    () => {},
  );
}
