// A new Space's badge flies from the dialog to its place in the sidebar.
import { spaceColor } from '#shared/home/contract.ts';
import type { SpacesFeature } from '../../../contracts/home/spaces.ts';
import { nextFrame } from '../../../page/utilities/next-frame.ts';
import { pageCover } from '../../core/popover/page-cover.ts';

const FLIGHT_ID = 'space-arrival-flight';
/** How long the badge waits for the runtime to make the Space. */
const WAIT_MS = 1_500;
const FLIGHT_MS = 850;
const START_SCALE = 1.15;
const STEPS = 16;

type Box = Pick<DOMRect, 'left' | 'top' | 'width' | 'height'>;

const rectCenter = ({ left, top, width, height }: Box) => ({ x: left + width / 2, y: top + height / 2 });

export const launchArrival: SpacesFeature['launchArrival'] = ({ from, color, initial }) => {
  if (!from || matchMedia('(prefers-reduced-motion: reduce)').matches) return null;
  document.getElementById(FLIGHT_ID)?.remove();
  const start = rectCenter(from);
  const flying = Object.assign(document.createElement('span'), {
    id: FLIGHT_ID,
    className: FLIGHT_ID,
    ariaHidden: 'true',
    textContent: initial,
  });
  Object.assign(flying.style, { left: `${start.x}px`, top: `${start.y}px` });
  flying.style.setProperty('--workspace-accent', spaceColor(color));
  document.body.append(flying);

  const claim = pageCover.claim();
  const ended = Promise.withResolvers<void>();
  let timer = setTimeout(cancel, WAIT_MS);
  let target: HTMLElement | undefined;

  function cancel(): void {
    clearTimeout(timer);
    flying.remove();
    target?.style.removeProperty('visibility');
    claim.release();
    ended.resolve();
  }

  /** Flies the badge to its place. The aim is taken again on every frame: the sidebar may move under it. */
  async function fly(spaceId: string): Promise<void> {
    const effect = new KeyframeEffect(flying, null, {
      duration: FLIGHT_MS,
      easing: 'ease-in-out',
      fill: 'both',
    });
    for (; flying.isConnected; await nextFrame()) {
      if (!target) {
        target = badgeOf(spaceId);
        if (!target) continue;
        clearTimeout(timer);
        // A window that is out of sight draws no frames, and so would never finish.
        timer = setTimeout(cancel, FLIGHT_MS + WAIT_MS);
        target.style.visibility = 'hidden';
        const animation = new Animation(effect);
        animation.onfinish = cancel;
        animation.play();
      }
      const box = target.getBoundingClientRect();
      const { x, y } = rectCenter(box);
      effect.setKeyframes(spaceArrivalKeyframes(x - start.x, y - start.y, box.width / flying.offsetWidth));
    }
    cancel();
  }

  return Object.freeze({ land: (spaceId: string) => Promise.race([fly(spaceId), ended.promise]), cancel });
};

/** The badge of a Space. In the dock the Spaces have one button between them. */
function badgeOf(spaceId: string): HTMLElement | undefined {
  const own = `.sidebar-space-quick-button[data-open-space="${CSS.escape(spaceId)}"] > .space-badge`;
  const badges = document.querySelectorAll<HTMLElement>(`${own}, #sidebar-spaces-compact > .space-badge`);
  return [...badges].find((badge) => badge.checkVisibility({ visibilityProperty: true }));
}

/** An arc that rises above the straight line; the size changes mostly near its end. */
function spaceArrivalKeyframes(dx: number, dy: number, endScale: number): Keyframe[] {
  const lift = Math.min(160, 0.35 * Math.hypot(dx, dy));
  return Array.from({ length: STEPS + 1 }, (_, step) => {
    const t = step / STEPS;
    const along = (control: number, end: number) => 2 * (1 - t) * t * control + t * t * end;
    const scale = START_SCALE + (endScale - START_SCALE) * t ** 3;
    const place = `${along(dx / 2, dx)}px, ${along(dy / 2 - lift, dy)}px`;
    return { offset: t, transform: `translate(${place}) scale(${scale})` };
  });
}
