import type { TourEvent, TourSource } from '#shared/onboarding/contract.ts';
import type { GuidedTour, OnboardingTourFeature, TourOptions } from '../../../contracts/onboarding/tour.ts';
import { focusWhenUsable } from '../../core/keep-focus.ts';
import { mountStore } from '../../core/mount.tsx';
import { TourCoachmark } from './tour-coachmark.tsx';
import { TOUR_STEPS } from './tour-steps.ts';

const STATE_KEY = 'orvan.onboardingTour.v1';
const SPACES_MENU = 'spaces:popover';

interface TourState {
  readonly isActive: boolean;
  readonly index: number;
  /** What belongs to the step and is open: menus, dialogs, a switch that is on its way. */
  readonly surfaces: readonly string[];
}

const IDLE: TourState = { isActive: false, index: 0, surfaces: [] };

/** A small card that walks through the window, from one place to the next. */
export const onboardingTour: OnboardingTourFeature = { createController: createGuidedTour };

function createGuidedTour(options: TourOptions): GuidedTour {
  let source: TourSource = 'manual';
  let focusBefore: HTMLElement | null = null;
  let hasExpandedSidebar = false;

  const tour = mountStore<TourState>('onboarding-tour-root', IDLE, ({ isActive, index, surfaces }) => {
    const step = TOUR_STEPS[index];
    if (!isActive || !step) return null;
    const isInSpacesMenu = step.id === 'spaces' && surfaces.length === 1 && surfaces[0] === SPACES_MENU;
    return (
      <TourCoachmark
        key={step.id}
        step={step}
        number={index + 1}
        isInSpacesMenu={isInSpacesMenu}
        isHidden={surfaces.length > 0 && !isInSpacesMenu}
        onAction={act}
        onMissing={passOver}
        onBack={() => showStep(index - 1)}
        onSkip={() => finish('dismissed')}
      />
    );
  });

  const currentStep = () => TOUR_STEPS[tour.snapshot().index];
  const track = (event: TourEvent['event']) =>
    options.trackEvent({ event, step: currentStep()?.id ?? 'none', source });

  function start(startedBy: TourSource): boolean {
    if (tour.snapshot().isActive) return true;
    const isKnown = startedBy === 'first_run' && readState() !== '';
    if (isKnown || !document.querySelector('.rail-spaces')) return false;
    source = startedBy;
    focusBefore = document.activeElement as HTMLElement | null;
    hasExpandedSidebar = options.isSidebarCollapsed();
    if (hasExpandedSidebar) options.setSidebarCollapsed(false);
    document.querySelector('.app')?.classList.add('is-onboarding-tour-active');
    tour.patch({ isActive: true, index: 0 });
    track('started');
    showStep(0);
    return true;
  }

  function showStep(index: number): void {
    tour.patch({ index: Math.min(Math.max(0, index), TOUR_STEPS.length - 1), surfaces: [] });
    track('step_viewed');
  }

  function goOn(): void {
    const { index } = tour.snapshot();
    if (index === TOUR_STEPS.length - 1) finish('completed');
    else showStep(index + 1);
  }

  async function act(target: HTMLElement, isInSpacesMenu: boolean): Promise<void> {
    if (currentStep()?.id !== 'spaces' || isInSpacesMenu) {
      if (isInSpacesMenu) target.click();
      else goOn();
      return;
    }
    // The card turns to the menu at once, so it doesn't go away in between.
    setSurfaceOpen(SPACES_MENU, true);
    await new Promise((resolve) => requestAnimationFrame(resolve));
    if (!(await options.openSurface('spaces'))) setSurfaceOpen(SPACES_MENU, false);
  }

  /** Passes over a place that is not there. Without the Spaces there is no tour. */
  function passOver(): void {
    if (currentStep()?.id !== 'spaces') {
      goOn();
      return;
    }
    cleanUp();
    options.onExit?.({ status: 'unavailable', source });
  }

  function finish(status: 'completed' | 'dismissed'): void {
    if (!tour.snapshot().isActive) return;
    if (source === 'first_run') keepState(status);
    track(status === 'completed' ? 'completed' : 'skipped');
    cleanUp();
    options.onExit?.({ status, source });
  }

  function cleanUp(): void {
    tour.replace(IDLE);
    document.querySelector('.app')?.classList.remove('is-onboarding-tour-active');
    options.closeTeachingSurfaces();
    if (hasExpandedSidebar) options.setSidebarCollapsed(true);
    requestAnimationFrame(() => focusWhenUsable(focusBefore));
  }

  function setSurfaceOpen(key: string, isOpen: boolean): void {
    const { isActive, surfaces } = tour.snapshot();
    if (!isActive || key.split(':')[0] !== currentStep()?.id || surfaces.includes(key) === isOpen) return;
    tour.patch({ surfaces: isOpen ? [...surfaces, key] : surfaces.filter((open) => open !== key) });
  }

  function readState(): string {
    try {
      return options.storage.getItem(STATE_KEY) ?? '';
    } catch {
      return '';
    }
  }

  function keepState(status: string): void {
    try {
      options.storage.setItem(STATE_KEY, status);
    } catch {}
  }

  return Object.freeze<GuidedTour>({
    initializeAfterSetup: () => start('first_run'),
    open: () => start('manual'),
    completeSpaces() {
      if (!tour.snapshot().isActive || currentStep()?.id !== 'spaces') return false;
      track('space_step_completed');
      showStep(1);
      return true;
    },
    setExternalSurfaceOpen: setSurfaceOpen,
    isOpen: () => tour.snapshot().isActive,
    close: () => finish('dismissed'),
  });
}
