import type { HomeActivityFeature } from '../../../contracts/core/home-activity.ts';
import { privateMode } from './private-mode.ts';

const LAST_DAY_KEY = 'orvanta.homeActivity.utcDay';
const AFTER_MIDNIGHT_MS = 50;
const DAY_MS = 86_400_000;

export const homeActivity: HomeActivityFeature = {
  start({ apiRequest, window: page = window, document = page.document, privacy = privateMode }) {
    const storage = usableStorage(page);
    const app = document.querySelector('.app');
    let reportedDay = '';
    let midnight: ReturnType<typeof setTimeout>;

    function isActive(): boolean {
      return (
        document.visibilityState === 'visible' &&
        document.hasFocus() &&
        app?.classList.contains('is-internal-home') === true &&
        !app.classList.contains('is-private-task') &&
        !privacy.isEnabled()
      );
    }

    function check(): void {
      if (!isActive()) return;
      const today = new Date().toISOString().slice(0, 10);
      if (today === reportedDay || storage.read() === today) return;
      // Noted before it is sent, so that a burst of triggers sends once.
      reportedDay = today;
      storage.write(today);
      queueMicrotask(async () => {
        try {
          await apiRequest('/api/analytics/home-active', { method: 'POST' });
        } catch {
          // Nobody needs to know.
        }
      });
    }

    function waitForMidnight(): void {
      const untilMidnight = DAY_MS - (Date.now() % DAY_MS);
      midnight = setTimeout(() => {
        check();
        waitForMidnight();
      }, untilMidnight + AFTER_MIDNIGHT_MS);
    }

    const classes = new MutationObserver(check);
    if (app) classes.observe(app, { attributeFilter: ['class'] });
    const unsubscribe = privacy.subscribe(check);
    page.addEventListener('focus', check);
    document.addEventListener('visibilitychange', check);
    waitForMidnight();
    check();

    return () => {
      page.removeEventListener('focus', check);
      document.removeEventListener('visibilitychange', check);
      classes.disconnect();
      unsubscribe();
      clearTimeout(midnight);
    };
  },
};

/**
 * Reads and writes where the page keeps something. It may be denied its storage; its own memory must do then.
 */
function usableStorage(page: Window) {
  return {
    read(): string | null {
      try {
        return page.localStorage.getItem(LAST_DAY_KEY);
      } catch {
        return null;
      }
    },
    write(day: string): void {
      try {
        page.localStorage.setItem(LAST_DAY_KEY, day);
      } catch {
        // See above.
      }
    },
  };
}
