import { AppWindow, X } from 'lucide-preact';
import type { TabEducation, TabEducationFeature } from '../../contracts/onboarding/tab-education.ts';
import { mountStore } from '../core/mount.tsx';
import { SurfaceButton } from '../core/surface-button.tsx';
import { SurfaceElement } from '../core/surface-element.tsx';
import { surfaceState } from '../core/surface-state.ts';

const STATE_KEY = 'orvan.homeTabEducation.v1';
/** How long the hint stays after the pointer has left. That may come back at once. */
const HIDE_DELAY_MS = 120;

export const tabEducation: TabEducationFeature = { createTabEducationController };

function createTabEducationController({
  openTab,
  target,
  storage = localStorage,
}: Parameters<TabEducationFeature['createTabEducationController']>[0]): TabEducation {
  const card = surfaceState('tabEducation');
  let timer: ReturnType<typeof setTimeout> | undefined;
  if (target) mountStore('home-tab-education-root', {}, () => <SaveSitesCard />);

  function isPending(): boolean {
    try {
      return !storage.getItem(STATE_KEY);
    } catch {
      return true;
    }
  }

  function show(isShown: boolean): void {
    clearTimeout(timer);
    card.patch('home-tab-education', { hidden: !isShown });
    target?.classList.toggle('is-education-target', isShown);
  }

  function settle(outcome: 'opened' | 'completed' | 'dismissed'): void {
    try {
      storage.setItem(STATE_KEY, outcome);
    } catch {}
    show(false);
  }

  function markOpened({ hasDestination = false } = {}): void {
    if (hasDestination) settle('completed');
    else if (isPending()) settle('opened');
  }

  target?.addEventListener('pointerenter', () => isPending() && show(true));
  target?.addEventListener('pointerleave', () => {
    if (isPending()) timer = setTimeout(() => show(false), HIDE_DELAY_MS);
  });
  card.on('home-tab-education-open', 'click', () => {
    markOpened();
    openTab();
  });
  card.on('home-tab-education-dismiss', 'click', () => settle('dismissed'));

  return Object.freeze<TabEducation>({
    initialize() {
      show(false);
      return false;
    },
    markOpened,
    markAddressUsed: () => settle('completed'),
    dismiss: () => settle('dismissed'),
  });
}

function SaveSitesCard() {
  return (
    <SurfaceElement
      surface="tabEducation"
      id="home-tab-education"
      as="section"
      className="ui-card guidance-card"
      aria-labelledby="home-tab-education-title"
      hidden
    >
      <AppWindow aria-hidden="true" />
      <div>
        <h2 id="home-tab-education-title">Save sites</h2>
        <p>Save any site from the toolbar.</p>
      </div>
      <SurfaceButton
        surface="tabEducation"
        id="home-tab-education-open"
        className="ui-button ui-button--secondary ui-button--compact"
      >
        Open tab <span aria-hidden="true">→</span>
      </SurfaceButton>
      <SurfaceButton
        surface="tabEducation"
        id="home-tab-education-dismiss"
        className="ui-icon-button"
        aria-label="Dismiss tab browsing introduction"
        title="Not now"
      >
        <X size={16} aria-hidden="true" />
      </SurfaceButton>
    </SurfaceElement>
  );
}
