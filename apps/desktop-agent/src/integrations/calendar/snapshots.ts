import { join } from 'node:path';

import {
  readVersionedStore,
  updateVersionedStore,
  type VersionedStoreOptions,
  writeVersionedStore,
} from '#common/storage/versioned-store.ts';
import { isRecord, membersOf, pick, textOf, type Unread } from '#shared/checks.ts';
import { type CalendarMeetingsResult, localDateKey } from '#shared/integrations/calendar.ts';
import { systemCalendarTimeZone } from '#shared/local-time.ts';
import { READ_MEETINGS } from './meetings.ts';

export interface CalendarSnapshotEntry {
  readonly cachedAt: string;
  readonly result: CalendarMeetingsResult;
}

const KEPT_FIELDS: readonly (keyof CalendarMeetingsResult)[] = [
  'ok',
  'action',
  'title',
  'meetings',
  'accountCount',
  'accounts',
  'source',
];

const STORE: VersionedStoreOptions<{ entries: Record<string, unknown> }> = {
  version: 1,
  holds: null,
  createDefault: () => ({ entries: {} }),
  validate({ entries }) {
    if (!isRecord(entries)) throw new Error('Invalid Calendar snapshots.');
  },
};

/** The agendas of today and tomorrow on the disk, so that the widget has them at once after a start. */
export function createCalendarSnapshots(rootDir: string, now: () => number) {
  const file = join(rootDir, 'data', 'calendar-snapshots.local.json');
  const keyOf = (dayOffset: number, slots: readonly string[]) =>
    JSON.stringify([localDateKey(now(), dayOffset), systemCalendarTimeZone(), slots]);
  /** Whether a key is of today or tomorrow in this time zone, whatever its slots. */
  const isCurrent = (key: string) => [0, 1].some((day) => key.startsWith(keyOf(day, []).slice(0, -2)));

  return Object.freeze({
    async read(dayOffset: number, slots: readonly string[]): Promise<CalendarSnapshotEntry | null> {
      const stored = await readVersionedStore(file, STORE).catch(() => null);
      const entry = stored?.entries[keyOf(dayOffset, slots)];
      return isSnapshot(entry) ? entry : null;
    },

    async save(
      dayOffset: number,
      slots: readonly string[],
      result: CalendarMeetingsResult,
      cachedAt: string,
    ) {
      const key = keyOf(dayOffset, slots);
      await updateVersionedStore(file, STORE, ({ entries }) => ({
        entries: {
          ...Object.fromEntries(Object.entries(entries).filter(([other]) => isCurrent(other))),
          [key]: { cachedAt, result: pick(result, KEPT_FIELDS) },
        },
      }));
    },

    clear: async () => void (await writeVersionedStore(file, { entries: {} }, STORE)),
  });
}

function isSnapshot(entry: unknown): entry is CalendarSnapshotEntry {
  const { cachedAt, result } = membersOf(entry as Unread<CalendarSnapshotEntry>);
  const { ok, action, meetings } = membersOf(result);
  const isAgenda =
    ok === true && action === READ_MEETINGS && Array.isArray(meetings) && meetings.every(isRecord);
  return isAgenda && !Number.isNaN(Date.parse(textOf(cachedAt)));
}
