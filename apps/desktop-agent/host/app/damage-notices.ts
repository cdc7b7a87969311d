import { onDamage } from '#common/storage/damage-reports.ts';
import { damageNotice, type PersonalData } from '#shared/damaged-data.ts';
import { hostLog } from './host-log.ts';

/**
 * Tells the person what of theirs was damaged. The first damage is usually found before there is a window: whoever
 * notices that one can show it by now calls what this returns. `show` answers false while none can.
 */
export function createDamageNotices(show: (notice: string) => boolean): () => void {
  const untold = new Set<PersonalData>();

  function tell(): void {
    if (untold.size === 0) return;
    const notice = damageNotice(untold);
    if (!show(notice)) return;
    hostLog.warn(notice);
    untold.clear();
  }

  onDamage((data) => {
    untold.add(data);
    tell();
  });
  return tell;
}
