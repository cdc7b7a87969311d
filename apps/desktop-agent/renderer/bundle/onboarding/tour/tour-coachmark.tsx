import { CalendarDays, Globe, LayoutGrid, type LucideIcon, Music, Waypoints } from 'lucide-preact';
import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks';
import type { TourStepId } from '#shared/onboarding/contract.ts';
import { brandText } from '../../core/brand-text.ts';
import { Button } from '../../core/controls/button.tsx';
import { Popover } from '../../core/popover/popover.tsx';
import { findStop, TOUR_STEPS, type TourStep, type TourStop } from './tour-steps.ts';
import './tour.css';

const ICONS: Readonly<Record<TourStepId, LucideIcon>> = {
  spaces: LayoutGrid,
  ask_website: Globe,
  connect_tools: Waypoints,
  music: Music,
  calendar: CalendarDays,
};
/** How long to wait for Home's cards, which may still be on their way. */
const CARD_WAIT_MS = 6000;

/** One step of the tour: a card beside the place that it tells of. */
export function TourCoachmark(props: {
  readonly step: TourStep;
  readonly number: number;
  readonly isInSpacesMenu: boolean;
  readonly isHidden: boolean;
  readonly onAction: (target: HTMLElement, isInSpacesMenu: boolean) => void;
  readonly onMissing: () => void;
  readonly onBack: () => void;
  readonly onSkip: () => void;
}) {
  const { step, number, isInSpacesMenu, isHidden, onAction, onBack } = props;
  const action = useRef<HTMLButtonElement>(null);
  const latest = useRef(props);
  latest.current = props;
  const stop = useTourStop(step, isInSpacesMenu, isHidden, () => latest.current.onMissing());
  const isShown = stop !== null && !isHidden;

  useEffect(() => {
    if (!isShown) return;
    const skipOnEscape = (event: KeyboardEvent) => {
      if (event.key !== 'Escape') return;
      event.preventDefault();
      event.stopImmediatePropagation();
      latest.current.onSkip();
    };
    window.addEventListener('keydown', skipOnEscape, { capture: true });
    return () => window.removeEventListener('keydown', skipOnEscape, { capture: true });
  }, [isShown]);

  if (!stop || isHidden) return null;
  const Icon = ICONS[step.id];
  return (
    <>
      {!isInSpacesMenu && <div className="tour-scrim" aria-hidden="true" />}
      <Popover
        key={isInSpacesMenu ? 'menu' : 'place'}
        open
        anchor={stop.anchor}
        placement="right-start"
        gap={14}
        coversPage={false}
        role="dialog"
        aria-labelledby="tour-title"
        aria-describedby="tour-detail"
        className="tour-coachmark"
        data-tour-step={step.id}
        data-explains-popovers=""
        onShown={() => !isInSpacesMenu && action.current?.focus({ preventScroll: true })}
      >
        <header>
          <small>
            {number} of {TOUR_STEPS.length}
          </small>
          <Button variant="quiet" size="compact" onClick={props.onSkip}>
            Skip tour
          </Button>
        </header>
        <Icon aria-hidden="true" />
        <h2 id="tour-title">{stop.title}</h2>
        <p id="tour-detail">{brandText(stop.detail)}</p>
        <footer>
          {number > 1 ? (
            <Button size="compact" onClick={onBack}>
              Back
            </Button>
          ) : (
            <span />
          )}
          <Button
            ref={action}
            variant="primary"
            size="compact"
            onClick={() => onAction(stop.element, isInSpacesMenu)}
          >
            {stop.action}
          </Button>
        </footer>
      </Popover>
    </>
  );
}

/** Finds the place and marks it. Null while it is not there. */
function useTourStop(
  step: TourStep,
  isInSpacesMenu: boolean,
  isHidden: boolean,
  onMissing: () => void,
): TourStop | null {
  const [stop, setStop] = useState<TourStop | null>(null);

  useLayoutEffect(() => {
    const found = findStop(step, isInSpacesMenu);
    setStop(found);
    if (found || isHidden) return;
    const home = document.querySelector('.home-carousel-root');
    const mayCome = step.id === 'ask_website' || step.id === 'connect_tools';
    if (!mayCome || !home) return void queueMicrotask(onMissing);
    const observer = new MutationObserver(() => setStop(findStop(step, isInSpacesMenu)));
    observer.observe(home, { childList: true, subtree: true });
    const timer = setTimeout(() => {
      if (!findStop(step, isInSpacesMenu)) onMissing();
    }, CARD_WAIT_MS);
    return () => {
      observer.disconnect();
      clearTimeout(timer);
    };
  }, [step, isInSpacesMenu, isHidden]);

  useLayoutEffect(() => {
    if (!stop || isHidden) return;
    stop.element.classList.add('is-onboarding-tour-target');
    return () => stop.element.classList.remove('is-onboarding-tour-target');
  }, [stop?.element, isHidden]);

  return stop;
}
