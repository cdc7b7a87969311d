import { useEffect, useRef, useState } from 'preact/hooks';

const WATCHED = ['class', 'hidden', 'inert'];

/**
 * Whether the person has Home before them, with nothing over it. Looks at the page only while `isWatching`;
 * `left` is called when they have gone elsewhere.
 */
export function useHomeInSight(isWatching: boolean, left: () => void): boolean {
  const [isInSight, setInSight] = useState(false);
  const leave = useRef(left);
  leave.current = left;

  useEffect(() => {
    const app = document.querySelector('.app');
    if (!isWatching || !app) return;
    function look(): void {
      if (app && !app.hasAttribute('inert') && !app.classList.contains('is-internal-home')) leave.current();
      setInSight(isHomeInSight());
    }
    const observer = new MutationObserver(look);
    observer.observe(app, { subtree: true, childList: true, attributes: true, attributeFilter: WATCHED });
    document.addEventListener('visibilitychange', look);
    look();
    return () => {
      observer.disconnect();
      document.removeEventListener('visibilitychange', look);
      setInSight(false);
    };
  }, [isWatching]);

  return isInSight;
}

function isHomeInSight(): boolean {
  const app = document.querySelector('.app');
  const isAtHome = app?.matches('.is-internal-home:not([inert], .is-control-center-open)') === true;
  // The tour points at places that what is drawn over Home could hide.
  if (!isAtHome || document.hidden || app.classList.contains('is-onboarding-tour-active')) return false;
  const welcome = document.getElementById('onboarding-welcome');
  const covers =
    '#browser-notification-permission-menu:not([hidden]), #onboarding-setup-progress-root .onboarding-setup-progress';
  return (!welcome || welcome.hidden) && !app.querySelector(covers);
}
