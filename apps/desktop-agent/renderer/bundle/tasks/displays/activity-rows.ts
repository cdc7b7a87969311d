import type { ActivityItem } from '../../../contracts/tasks/answers/result-features.ts';
import type { ActivityRow } from '../../../contracts/tasks/task-progress.ts';

/** Something that the runtime reports while it works. */
export interface LiveActivity {
  readonly id: string;
  readonly status: string;
  readonly title: string;
  readonly detail: string;
}

interface WithStatus {
  readonly status: string;
}

const MOST_LIVE = 3;
const ENDED = ['done', 'blocked'];

const STATUS_LABELS: Readonly<Record<string, string>> = Object.freeze({
  done: 'Completed',
  active: 'Running',
  blocked: 'Couldn’t complete',
});

/** What has ended, then the one thing that goes on, then what is still to come. */
export function activityItems(rows: readonly ActivityRow[]): ActivityItem[] {
  const items = rows.map(([status, title, detail = '']) => {
    return { status: status === 'running' ? 'active' : status, title, detail };
  });
  const current = items.findLast(isActive);
  const settled = items.map((item) => (isActive(item) && item !== current ? endedOf(item) : item));
  return inOrder(settled).map((item) => ({ ...item, statusLabel: STATUS_LABELS[item.status] ?? 'Pending' }));
}

/** Takes up what was reported last, and lets go of the oldest. */
export function mergeLiveActivity(known: readonly LiveActivity[], latest: LiveActivity): LiveActivity[] {
  const others =
    latest.status === 'pending' ? known : known.map((item) => (isActive(item) ? endedOf(item) : item));
  const isKnown = known.some(({ id }) => id === latest.id);
  const merged = isKnown
    ? others.map((item) => (item.id === latest.id ? latest : item))
    : [...others, latest];
  return inOrder(merged).slice(-MOST_LIVE);
}

function inOrder<Item extends WithStatus>(items: readonly Item[]): Item[] {
  const current = items.findLast(isActive);
  return [
    ...items.filter(({ status }) => ENDED.includes(status)),
    ...(current ? [current] : []),
    ...items.filter(({ status }) => status === 'pending'),
  ];
}

function isActive({ status }: WithStatus): boolean {
  return status === 'active';
}

function endedOf<Item extends WithStatus>(item: Item): Item {
  return { ...item, status: 'done' };
}
