// What the pointer does at the sidebar's edges: reveal a hidden rail, resize the rail, and resize the dock.
import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks';
import { appElement, clampWidth, keepDraggedWidth, layout, pixels, useLayout } from './layout.ts';

const REVEAL_AFTER_MS = 180;
const CLOSE_CHECK_MS = 300;
const SIDEBAR = '.side-rail, .sidebar-head, #sidebar-hover-edge';
/** What shows that a revealed rail is in use. While one of these is there, it stays. */
const IN_USE = `:is(${SIDEBAR}) :is([aria-haspopup][aria-expanded="true"], :popover-open, :focus-visible),
  #profile-menu:popover-open, .utility-popover:popover-open, .is-resizing-sidebar, .is-reordering`;
const MOST_SLOTS = 20;

const byId = (id: string) => document.getElementById(id);

/** The strip along the window's edge on which a resting mouse brings a hidden rail back, for as long as it is used. */
export function SidebarHoverEdge() {
  const { isOnTop, preferredHidden, isRevealed } = useLayout();
  const waiting = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(
    () => (isRevealed ? closeWhenLeft() : () => clearTimeout(waiting.current)),
    [isRevealed, preferredHidden],
  );
  if (isOnTop || !preferredHidden) return null;
  return (
    <div
      id="sidebar-hover-edge"
      aria-hidden="true"
      onPointerEnter={({ pointerType }) => {
        if (pointerType !== 'mouse') return;
        waiting.current = setTimeout(() => layout.patch({ isRevealed: true }), REVEAL_AFTER_MS);
      }}
      onPointerLeave={() => clearTimeout(waiting.current)}
    />
  );
}

function closeWhenLeft(): () => void {
  const listening = new AbortController();
  const { signal } = listening;
  let isInside = true;
  const leave = () => (isInside = false);
  document.addEventListener(
    'pointermove',
    ({ target }) => (isInside = !!(target as Element).closest?.(SIDEBAR)),
    { capture: true, signal },
  );
  document.documentElement.addEventListener('pointerleave', leave, { signal });
  window.addEventListener('blur', leave, { signal });
  const checks = setInterval(() => {
    const isFullScreen = appElement().classList.contains('is-browser-fullscreen');
    if (isFullScreen || !(isInside || document.querySelector(IN_USE))) layout.patch({ isRevealed: false });
  }, CLOSE_CHECK_MS);
  return () => {
    listening.abort();
    clearInterval(checks);
  };
}

/** Follows a sideways drag once it has gone `threshold` pixels. `end` gets no distance when it was called off. */
function followDrag(
  press: PointerEvent,
  threshold: number,
  move: (distance: number) => void,
  end: (distance?: number) => void,
): void {
  if (press.button !== 0) return;
  press.preventDefault();
  const handle = press.currentTarget as HTMLElement;
  const listening = new AbortController();
  let distance: number | undefined;
  const listen = (
    type: 'pointermove' | 'pointerup' | 'lostpointercapture',
    hear: (event: PointerEvent) => void,
  ) => handle.addEventListener(type, hear, { signal: listening.signal });

  function finish(isReleased: boolean): void {
    listening.abort();
    if (distance !== undefined) end(isReleased ? distance : undefined);
  }

  handle.setPointerCapture(press.pointerId);
  listen('pointermove', ({ clientX }) => {
    if (distance === undefined && Math.abs(clientX - press.clientX) < threshold) return;
    distance = clientX - press.clientX;
    move(distance);
  });
  listen('pointerup', () => finish(true));
  listen('lostpointercapture', () => finish(false));
}

export function SidebarResizeHandle() {
  const { handlers, isOnTop, hidden } = useLayout();
  if (!handlers || hidden) return null;
  if (isOnTop) return <TopAppsResizeHandle />;

  function resize(press: PointerEvent): void {
    const start = byId('sidebar')?.offsetWidth ?? 0;
    followDrag(
      press,
      6,
      (distance) => layout.patch({ draggedWidth: clampWidth(start + distance) }),
      (distance) =>
        distance === undefined
          ? layout.patch({ draggedWidth: null })
          : keepDraggedWidth(clampWidth(start + distance)),
    );
  }

  return <div id="sidebar-resize-handle" aria-hidden="true" onPointerDown={resize} />;
}

function readSlots(): number | null {
  const saved = window.OrvanPreferenceStorage.getUiPreference('topAppsVisibleSlots') ?? '';
  return /^(?:[1-9]|1\d|20)$/.test(saved) ? Number(saved) : null;
}

/** Sets how many shortcuts the dock shows. */
function TopAppsResizeHandle() {
  const [saved, setSaved] = useState(readSlots);
  const [dragged, setDragged] = useState<number | null>(null);
  const [error, setError] = useState('');
  const slotsIn = (width: number) => Math.round(width / pixels('--navigation-app-width'));
  const shownWidth = () => byId('sidebar-browse-content')?.offsetWidth ?? 0;
  const most = () => Math.min(slotsIn(pixels('--navigation-apps-available-width')) || MOST_SLOTS, MOST_SLOTS);
  const clamp = (slots: number) => Math.min(Math.max(slots, 1), most());

  useEffect(() => window.orvanBrowser?.onUiPreferenceChanged?.(() => setSaved(readSlots())), []);
  useLayoutEffect(() => {
    appElement().style.setProperty('--navigation-slots', (dragged ?? saved)?.toString() ?? null);
  }, [saved, dragged]);

  function save(slots: number): void {
    const isRefused = window.orvanBrowser?.setUiPreference?.('topAppsVisibleSlots', String(slots)) === false;
    setError(isRefused ? 'Could not save the app shortcut width. Try again.' : '');
    if (!isRefused) setSaved(slots);
  }

  function drag(press: PointerEvent): void {
    const start = shownWidth();
    followDrag(
      press,
      pixels('--navigation-app-width') / 2,
      (distance) => setDragged(clamp(slotsIn(start + distance))),
      (distance) => {
        setDragged(null);
        if (distance !== undefined) save(clamp(slotsIn(start + distance)));
      },
    );
  }

  function step(event: KeyboardEvent): void {
    const shown = slotsIn(shownWidth());
    const wanted = { ArrowLeft: shown - 1, ArrowRight: shown + 1, Home: 1, End: MOST_SLOTS }[event.key];
    if (wanted === undefined) return;
    event.preventDefault();
    save(clamp(wanted));
  }

  return (
    <>
      <hr
        className="top-apps-resize-handle"
        tabIndex={0}
        aria-label="Resize app shortcuts"
        aria-orientation="vertical"
        aria-valuemin={1}
        aria-valuemax={most()}
        aria-valuenow={clamp(dragged ?? saved ?? 3)}
        title={error || 'Drag to choose how many app shortcuts stay visible'}
        onPointerDown={drag}
        onKeyDown={step}
      />
      <span className="visually-hidden" role="status">
        {error}
      </span>
    </>
  );
}

/** Tells the styles, while the sidebar is on top, where the dock ends and what room its shortcuts may take. */
export function useTopUtilitiesLayout(isOnTop: boolean): void {
  useLayoutEffect(() => {
    const [rail, utilities] = [byId('sidebar'), document.querySelector<HTMLElement>('.rail-utilities')];
    if (!isOnTop || !rail || !utilities) return;
    let frame = 0;

    const measure = () => {
      const slot = pixels('--navigation-app-width');
      const dockEnd = Math.ceil(rail.getBoundingClientRect().right);
      const tools = utilities.offsetWidth;
      const restOfDock = dockEnd - (byId('sidebar-browse-content')?.offsetWidth ?? 0);
      const room = innerWidth - tools - restOfDock - pixels('--navigation-tabs-min-width');
      const { style } = appElement();
      style.setProperty('--navigation-dock-end', `${dockEnd}px`);
      style.setProperty('--navigation-titlebar-tools-width', `${tools}px`);
      style.setProperty(
        '--navigation-apps-available-width',
        `${Math.max(1, Math.floor(room / slot)) * slot}px`,
      );
    };
    // What is measured changes the dock's size, which an observer must not do within its own frame.
    const observer = new ResizeObserver(() => (frame = requestAnimationFrame(measure)));
    for (const element of [rail, utilities, appElement()]) observer.observe(element);
    return () => {
      observer.disconnect();
      cancelAnimationFrame(frame);
    };
  }, [isOnTop]);
}
