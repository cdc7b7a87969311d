import { surfaceState } from '../../core/surface-state.ts';

const SMALLEST = { width: 240, height: 40 };
const ANCHOR_CLASS = 'is-voice-capture-anchor';

/** Lays the panel over the composer in which it was opened. */
export function createCaptureLayout() {
  const controls = surfaceState('voiceMode');
  let anchor: HTMLElement | null = null;

  /** Switches off what lies below the panel. It is not seen, so it takes neither keys nor the keyboard. */
  function cover(isCovered: boolean): void {
    anchor?.classList.toggle(ANCHOR_CLASS, isCovered);
    if (anchor) anchor.inert = isCovered;
  }

  const isCapture = () => controls.get('voice-mode-panel').classes?.['is-capture'] === true;

  function release(): void {
    cover(false);
    controls.patch('voice-mode-panel', { style: {} });
  }

  return {
    isCapture,
    release,
    anchor: () => anchor,
    setAnchor(element: HTMLElement | null): void {
      if (anchor !== element) cover(false);
      anchor = element;
    },
    forget(): void {
      release();
      anchor = null;
    },
    position(): void {
      if (!isCapture()) return;
      const place = anchor?.getBoundingClientRect();
      const isInView =
        place !== undefined &&
        place.width >= SMALLEST.width &&
        place.height >= SMALLEST.height &&
        place.bottom >= 0 &&
        place.top <= innerHeight;
      if (!isInView) {
        release();
        return;
      }
      cover(true);
      // What went wrong takes more room than the composer has: the panel then grows upwards from its lower edge.
      const growsUp = controls.get('voice-mode-form').classes?.['is-retry'] === true;
      controls.patch('voice-mode-panel', {
        style: {
          '--voice-capture-left': `${place.left}px`,
          '--voice-capture-width': `${place.width}px`,
          '--voice-capture-height': `${place.height}px`,
          '--voice-capture-top': `${growsUp ? place.bottom : place.top}px`,
          '--voice-capture-transform': growsUp ? 'translateY(-100%)' : 'none',
        },
      });
    },
  };
}
