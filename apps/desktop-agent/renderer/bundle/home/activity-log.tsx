/*
 * Shows the local activity history, grouped by day, with usage counts and a way to clear it. One
 * module-level store holds everything on screen: `show` fills it from two independent requests,
 * and the panel redraws from it. An epoch decides whether a list that arrives may still be
 * applied, so an overtaken answer is ignored. Clearing asks first, deletes through the API, then
 * tells listeners over a broadcast channel. Each entry is a real link whose click is handed to the
 * browser bridge instead.
 */
import { Ban, Check, CircleAlert } from 'lucide-preact';
import { useEffect } from 'preact/hooks';
import { errorMessage } from '#shared/coded-error.ts';
import { createEpoch } from '#shared/epoch.ts';
import { pluralize } from '#shared/text/pluralize.ts';
import type { TaskHistorySummary } from '#shared/turns/history.ts';
import { parseWebUrl } from '#shared/web/web-url.ts';
import type { ActivityLogFeature } from '../../contracts/home/todos.ts';
import { formatClockTime, localDateKey } from '../../page/utilities/format-utils.ts';
import { validDate } from '../../page/utilities/valid-date.ts';
import { Button } from '../core/controls/button.tsx';
import { classNames } from '../core/controls/class-names.ts';
import { createObservableStore, useObservableStore } from '../core/observable-store.ts';
import { feature } from '../core/registry.ts';
import { askPerson } from '../settings/contract.ts';
import { taskAddress } from './todos/todo-view.ts';
import './activity-log.css';

/**
 * The list is cut to this length before it is grouped, so the count beside a day covers the
 * entries listed there, not all the tasks of that day.
 */
const MOST_ENTRIES = 50;
/**
 * The sender and the listeners must open the channel under this same name, or the message reaches
 * nobody.
 */
const CLEARED = 'orvan-activity-cleared';
const eyebrow = 'Activity log';

/**
 * It lives outside the component, so the loaded list survives when the panel is unmounted. Until
 * `show` is first called, `wasShown` keeps the panel empty and stops it from listening for tab
 * changes.
 */
const log = createObservableStore({
  wasShown: false,
  /** Null until a list has come. */
  tasks: null as readonly TaskHistorySummary[] | null,
  hasFailed: false,
  isClearing: false,
  taskCount: '—',
  pageCount: '—',
});
/**
 * Shared by loading and clearing: both begin a new epoch, and a list is stored only while its own
 * epoch is still the latest.
 */
const requests = createEpoch();

export const activityLog: ActivityLogFeature = {
  async show() {
    const isLatest = requests.begin();
    // `tasks` is left alone here and after a failure, so a reload keeps the old list on screen and
    // the status line can say that it is the last one loaded.
    log.patch({ wasShown: true, hasFailed: false });
    // Not awaited, so slow usage counts do not hold up the list. A failed usage request is caught
    // inside `loadUsage`.
    void loadUsage();
    const answer = await window.OrvanApi.json('/api/task-history').catch(() => null);
    if (isLatest()) log.patch(answer ? { tasks: answer.tasks } : { hasFailed: true });
  },
  // A `BroadcastChannel` delivers to other channel objects of the same name, including those in
  // the same window, but not to the object that posted.
  onCleared: (listener) => new BroadcastChannel(CLEARED).addEventListener('message', listener),
};

async function loadUsage(): Promise<void> {
  // A failed request becomes null and then an empty object, so both counts read "Unavailable". A
  // real count of 0 is still shown as 0, because `??` replaces only null and undefined.
  const { usage } = (await window.OrvanApi.json('/api/usage/local').catch(() => null)) ?? {};
  log.patch({
    taskCount: usage?.taskCount.toLocaleString() ?? 'Unavailable',
    pageCount: usage?.browserOpenCount.toLocaleString() ?? 'Unavailable',
  });
}

async function clearAuditLog(): Promise<void> {
  const isConfirmed = await askPerson({
    eyebrow,
    title: 'Clear all activity?',
    detail: 'This permanently deletes the local activity history on this device. This cannot be undone.',
    cancelLabel: 'Cancel',
    confirmLabel: 'Clear activity',
    tone: 'danger',
  });
  if (!isConfirmed) return;
  // Without a new epoch, a list requested before the deletion could arrive after it and put the
  // deleted entries back on screen.
  requests.begin();
  log.patch({ isClearing: true });
  try {
    await window.OrvanApi.json('/api/task-history', { method: 'DELETE' });
    // Posted only once the deletion has succeeded. It uses a fresh channel object, so a listener
    // registered through `onCleared` in this same window hears it too.
    new BroadcastChannel(CLEARED).postMessage(null);
    log.patch({ tasks: [], hasFailed: false, isClearing: false });
  } catch (failure) {
    // The entries stay in the store, since they were not deleted. The button is released before
    // the dialog opens, not after it is answered.
    log.patch({ isClearing: false });
    const detail = errorMessage(failure) || 'Try again.';
    await askPerson({
      eyebrow,
      title: 'Activity could not be cleared',
      detail,
      confirmLabel: 'OK',
    });
  }
}

/** The Preferences page that lists the chats and tasks of this computer. */
export function AuditPanel() {
  const { wasShown, tasks, hasFailed, isClearing, taskCount, pageCount } = useObservableStore(log);
  // Coming back to the tab reloads the list. The event also fires when the tab is being hidden,
  // which the `document.hidden` test filters out.
  useEffect(() => {
    if (!wasShown) return undefined;
    // Chats go on in other tabs.
    const look = () => void (document.hidden || activityLog.show());
    document.addEventListener('visibilitychange', look);
    return () => document.removeEventListener('visibilitychange', look);
  }, [wasShown]);
  if (!wasShown) return null;
  // `Map.groupBy` keeps the order in which labels first occur, so the days follow the order of the
  // list. While `tasks` is null there are no groups, and only the status line speaks.
  const days = Map.groupBy(tasks?.slice(0, MOST_ENTRIES) ?? [], (task) => dayLabel(timeOf(task)));
  return (
    <div id="audit-panel" className="settings-stack">
      <header className="settings-header">
        <div>
          <h1>Activity log</h1>
          <p>
            <strong>Stored only on this computer.</strong> Your activity log stays local to this device.
          </p>
        </div>
        <Button id="audit-clear" disabled={!tasks?.length || isClearing} onClick={clearAuditLog}>
          Clear activity
        </Button>
      </header>
      <section className="ui-card audit-usage">
        <div>
          <small>Usage</small>
          <h2>This month</h2>
          <p>Only aggregate counts are stored. URLs, page content, and task details are not included.</p>
        </div>
        <dl aria-label="Usage this month">
          <dt>Tasks</dt>
          <dd>{taskCount}</dd>
          <dt>Pages opened</dt>
          <dd>{pageCount}</dd>
        </dl>
      </section>
      <p className="audit-status" role="status">
        {!tasks && (hasFailed ? 'Could not load local activity.' : 'Loading recent actions...')}
        {tasks && hasFailed && 'Could not refresh activity. Showing the last loaded list.'}
      </p>
      {tasks?.length === 0 && (
        <p className="audit-empty">
          <strong>No activity yet</strong>
          Chats you start on this device will appear here.
        </p>
      )}
      {Array.from(days, ([label, entries]) => (
        <section key={label} className="audit-day">
          <header>
            <h2>{label}</h2>
            <small>{pluralize(entries.length, 'task')}</small>
          </header>
          <div className="ui-card">
            {entries.map((task) => (
              <AuditItem key={task.id} task={task} />
            ))}
          </div>
        </section>
      ))}
    </div>
  );
}

function AuditItem({ task }: { readonly task: TaskHistorySummary }) {
  // Both fields must agree: a task with the status "completed" but without `ok` is marked as
  // blocked.
  const isCompleted = task.ok && task.status === 'completed';
  const Icon = task.discarded ? Ban : isCompleted ? Check : CircleAlert;
  const time = timeOf(task);

  // The `href` gives the entry a real address, while a plain click is cancelled here and sent over
  // the bridge. If the bridge or its `internalAction` is absent, the optional chain ends before
  // `catch` and nothing happens.
  function open(event: Event): void {
    event.preventDefault();
    const { kind, url } = task.browserContext ?? {};
    // A page chat opens as one only if its page address can still be parsed; otherwise the task
    // opens in the ordinary way.
    const options = { pageChatOnly: kind === 'page_chat' && parseWebUrl(url) !== null };
    window.orvanBrowser
      ?.internalAction?.({ type: 'open-task-history', taskId: task.id, options })
      .catch((failure) => feature('toast').show(errorMessage(failure)));
  }

  return (
    <a
      className={classNames(
        'ui-menu-item audit-item',
        task.discarded ? 'discarded' : isCompleted ? 'ok' : 'blocked',
      )}
      href={taskAddress(task.id)}
      onClick={open}
    >
      <Icon size={16} aria-hidden="true" />
      <span>
        <strong dir="auto">{task.title || task.command || 'Untitled chat'}</strong>
        <small>{statusOf(task)}</small>
      </span>
      {time && <time dateTime={time.toISOString()}>{formatClockTime(time)}</time>}
    </a>
  );
}

/**
 * The first match wins, so a task that is both stopped and discarded reads "Stopped", and a partly
 * done task never reads "Completed".
 */
function statusOf({ ok, status, stopped, discarded, partlyDone }: TaskHistorySummary): string {
  if (stopped) return 'Stopped';
  if (discarded) return 'Discarded';
  if (partlyDone) return 'Partly done';
  return ok && status === 'completed' ? 'Completed' : 'Needs attention';
}

/**
 * `||` rather than `??`, so an empty `updatedAt` also falls back to the start time.
 */
const timeOf = ({ updatedAt, startedAt }: TaskHistorySummary) => validDate(updatedAt || startedAt);

function dayLabel(time: Date | null): string {
  if (!time) return 'Earlier';
  const today = new Date();
  // Counting back by calendar day holds across month ends and clock changes: on 1 March the day
  // becomes 0, which `Date` turns into the last day of February. Subtracting 24 hours could miss
  // on a day of 23 or 25 hours.
  const yesterday = new Date(today.getFullYear(), today.getMonth(), today.getDate() - 1);
  if (localDateKey(time) === localDateKey(today)) return 'Today';
  if (localDateKey(time) === localDateKey(yesterday)) return 'Yesterday';
  // An undefined `year` leaves the year out. On 5 January 2025, a task of 2 January shows no year,
  // while one of 30 December 2024 does.
  const year = time.getFullYear() === today.getFullYear() ? undefined : 'numeric';
  return time.toLocaleDateString(undefined, { month: 'long', day: 'numeric', year });
}
