import type { Placement } from '@floating-ui/dom';

/** Where the popover of a button in the sidebar's foot opens: below it while the sidebar is a bar at the top. */
export function besideSidebar(): Placement {
  const app = document.querySelector<HTMLElement>('.app');
  return app?.dataset.navigationPosition === 'top' ? 'bottom-end' : 'right-end';
}
