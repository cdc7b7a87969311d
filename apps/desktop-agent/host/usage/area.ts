import type { AreaPreferences } from '../app/preferences/preference-keys.ts';
import type { HostArea } from '../area.ts';

export const preferences = {
  texts: { browsingTimeNoticeState: {} },
  switches: { browsingActivityEnabled: true },
} satisfies AreaPreferences;

export function create(): HostArea {
  return { answers: { 'orvan-browsing-activity:summary': () => ({ ok: false, error: '' }) } };
}
