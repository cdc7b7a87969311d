import { scheduleQuietly } from '#common/schedule.ts';
import { onDamage } from '#common/storage/damage-reports.ts';
import { damageNotice, type PersonalData } from '#shared/damaged-data.ts';
import { hostLog } from './host-log.ts';

/** As long as a notice is on view, the next one takes its place and has to say it all. */
const ON_VIEW_MS = 6_000;

/**
 * Tells the person what of theirs was damaged. The first damage is usually found before there is a window: whoever
 * notices that one can show it by now calls what this returns. `show` answers false while none can.
 */
export function createDamageNotices(show: (notice: string) => boolean): () => void {
  const untold = new Set<PersonalData>();
  const onView = new Set<PersonalData>();

  function tell(): void {
    if (untold.size === 0) return;
    if (!show(damageNotice(onView.union(untold)))) return;
    // Earlier lines stay on the terminal, so each names only what is new.
    hostLog.warn(damageNotice(untold));
    for (const data of untold) {
      onView.add(data);
      scheduleQuietly(() => onView.delete(data), ON_VIEW_MS);
    }
    untold.clear();
  }

  onDamage((data) => {
    if (!onView.has(data)) untold.add(data);
    tell();
  });
  return tell;
}
