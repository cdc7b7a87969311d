import { RotateCw, X } from 'lucide-preact';
import { createEpoch } from '#shared/epoch.ts';
import type { ReloadMode } from '#shared/tabs/requests.ts';
import type { BrowserReloadFeature, ReloadHandlers } from '../../../../contracts/tabs/chrome/toolbar.ts';
import { isMac, shortcutText } from '../../../../page/utilities/platform.ts';
import { mountStore } from '../../../core/mount.tsx';
import { Popover } from '../../../core/popover/popover.tsx';
import { SurfaceButton } from '../../../core/surface-button.tsx';
import { MenuEntry } from './menu-entry.tsx';

const BUTTON = 'browser-reload';
const MENU = 'browser-reload-menu';
const HOLD_MS = 500;
/**
 * How long the button keeps its meaning, so that a second click doesn't stop what the first began, nor reload
 * a page that was there just before.
 */
const SWITCH_MS = 600;

/** The reload button. Held down or pressed with the other button it offers harder reloads, where the page has them. */
export function createReloadControl(): BrowserReloadFeature {
  const requests = createEpoch();
  const gesture = createReloadPressGesture(openMenu, () =>
    control.snapshot().stops ? handlers?.stop() : handlers?.reload(),
  );
  let handlers: ReloadHandlers | undefined;
  let isPressOnButton = false;
  let isLoading = false;
  let switching: ReturnType<typeof setTimeout> | undefined;

  async function openMenu(): Promise<boolean> {
    const isCurrent = requests.begin();
    const mayOpen = await handlers?.mayOpenMenu().catch(() => false);
    if (!mayOpen || !isCurrent()) return false;
    control.patch({ open: true });
    document.getElementById(MENU)?.focus();
    return true;
  }

  function closeMenu(): void {
    requests.begin();
    control.patch({ open: false });
  }

  function entry(mode: ReloadMode) {
    function choose(): void {
      closeMenu();
      handlers?.reloadWithMode(mode);
    }
    // One may also press the button, hold, and let go over an entry.
    return { 'data-reload-mode': mode, onClick: choose, onPointerUp: () => isPressOnButton && choose() };
  }

  for (const type of ['pointerup', 'pointercancel'])
    document.addEventListener(type, () => {
      isPressOnButton = false;
    });

  const control = mountStore(
    'browser-reload-control-root',
    { open: false, stops: false },
    ({ open, stops }) => (
      <div className="browser-reload-control">
        <SurfaceButton
          surface="browserNavigation"
          id={BUTTON}
          className="ui-icon-button"
          label={stops ? 'Stop loading' : 'Reload'}
          aria-haspopup="menu"
          aria-controls={MENU}
          aria-expanded={open}
          onPointerDown={({ button, currentTarget }) => {
            isPressOnButton = button === 0 && !currentTarget.disabled;
            if (isPressOnButton) gesture.press();
          }}
          onPointerUp={gesture.release}
          onPointerLeave={gesture.abandon}
          onPointerCancel={gesture.abandon}
          onClick={gesture.click}
          onContextMenu={(event) => {
            event.preventDefault();
            gesture.abandon();
            void openMenu();
          }}
        >
          {stops ? <X size={16} aria-hidden="true" /> : <RotateCw size={16} aria-hidden="true" />}
        </SurfaceButton>
        <Popover
          id={MENU}
          className="browser-action-popover browser-reload-menu"
          role="menu"
          aria-label="Reload options"
          tabIndex={-1}
          open={open}
          anchor={BUTTON}
          onDismiss={closeMenu}
        >
          <MenuEntry {...entry('normal')} text="Normal Reload" shortcut={shortcutText('R')} />
          <MenuEntry {...entry('hard')} text="Hard Reload" shortcut={isMac() ? '⇧⌘R' : 'Ctrl+Shift+R'} />
          <MenuEntry {...entry('empty-cache-hard')} text="Empty Cache and Hard Reload" />
        </Popover>
      </div>
    ),
  );

  return Object.freeze<BrowserReloadFeature>({
    configure(given) {
      handlers = given;
    },
    setLoading(loading) {
      if (loading === isLoading) return;
      isLoading = loading;
      clearTimeout(switching);
      switching = setTimeout(() => control.patch({ stops: isLoading }), SWITCH_MS);
    },
    closeMenu,
  });
}

/** Tells a click from a long press. One that opens the menu never reloads; one whose menu is refused reloads once. */
export function createReloadPressGesture(openMenu: () => Promise<boolean>, reload: () => unknown) {
  let holding: ReturnType<typeof setTimeout> | undefined;
  let menuOpens: Promise<boolean> | undefined;

  function abandon(): void {
    clearTimeout(holding);
    menuOpens = undefined;
  }

  return Object.freeze({
    abandon,
    press() {
      abandon();
      holding = setTimeout(() => {
        menuOpens = openMenu();
      }, HOLD_MS);
    },
    release: () => clearTimeout(holding),
    async click() {
      const asked = menuOpens;
      abandon();
      if (!asked || !(await asked)) reload();
    },
  });
}
