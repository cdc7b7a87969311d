import type { TourStepId } from '#shared/onboarding/contract.ts';

export interface TourStep {
  readonly id: TourStepId;
  /** Finds the element that it points at. */
  readonly target: string;
  readonly title: string;
  readonly detail: string;
  readonly action: string;
}

export const TOUR_STEPS: readonly TourStep[] = [
  {
    id: 'spaces',
    target: '.rail-spaces',
    title: 'Switch between Spaces',
    detail:
      'Each Space keeps its own tabs and apps. Open the Spaces menu, then choose a different Space to try it.',
    action: 'Choose a Space',
  },
  {
    id: 'ask_website',
    target: '[data-home-browser="ask"]',
    title: 'Ask any website',
    detail:
      'Open a site, then use Ask to summarize, explain, or work with what’s on the page without leaving your tab.',
    action: 'Next',
  },
  {
    id: 'connect_tools',
    target: '[data-home-mcp="connect"]',
    title: 'Connect your tools',
    detail:
      'Add apps or MCP servers when you need them. You can also wait—{{BRAND_NAME}} will ask for the right connection during a task.',
    action: 'Next',
  },
  {
    id: 'music',
    target: '#sidebar-media',
    title: 'Music stays within reach',
    detail:
      'When you’re ready, open Music from the sidebar to choose YouTube Music and keep playback controls close.',
    action: 'Next',
  },
  {
    id: 'calendar',
    target: '#sidebar-calendar',
    title: 'Your next meeting, at a glance',
    detail:
      'Open Calendar from the sidebar whenever you’re ready to connect Google Calendar, see what’s next, and join quickly.',
    action: 'Done',
  },
];

/** What the tour points at now, and what it says of it. */
export interface TourStop extends Pick<TourStep, 'title' | 'detail' | 'action'> {
  readonly element: HTMLElement;
  /** The card stands beside it. */
  readonly anchor: HTMLElement;
}

/** The element that a step of the tour points at. Null when it is not there or can't be seen. */
export function findStop(step: TourStep, isInSpacesMenu: boolean): TourStop | null {
  const menu = document.getElementById('sidebar-spaces-popover');
  if (isInSpacesMenu && menu) return findSpace(menu);
  const element = document.querySelector<HTMLElement>(step.target);
  return element?.checkVisibility() ? { ...step, element, anchor: element } : null;
}

/** Where the tour points in the menu of Spaces: at another one to switch to, or at the way to make one. */
function findSpace(menu: HTMLElement): TourStop | null {
  const other = menu.querySelector<HTMLElement>('[role="menuitemradio"][aria-checked="false"]');
  if (other) {
    const name = other.querySelector('.rail-label')?.textContent || 'Space';
    const title = `Switch to ${name}`;
    const detail = `Click ${name} in this menu to switch. The checkmark shows your current Space.`;
    return { element: other, anchor: menu, title, detail, action: title };
  }
  const create = menu.querySelector<HTMLElement>('[data-create-space]');
  return (
    create && {
      element: create,
      anchor: menu,
      title: 'Create another Space',
      detail: 'You have one Space. Use the + button in this menu to create another.',
      action: 'Create a Space',
    }
  );
}
