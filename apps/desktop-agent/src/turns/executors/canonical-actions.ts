import type { RuntimeServices } from '../../runtime/services.ts';
import type { TurnCallbacks } from '../core/types.ts';

/**
 * Answers a question about the user's meetings through the service behind the calendar widget, which keeps what was read.
 * The action's executor keeps nothing: it is for private turns and the steps of automations.
 */
export function createCanonicalActionRunner({
  googleApps: { calendarService },
}: Pick<RuntimeServices, 'googleApps'>): NonNullable<TurnCallbacks['canonicalActionRunner']> {
  return async ({ browserRuntime, action, params }) => {
    if (action !== 'get_calendar_meetings') return null;
    // Whoever asks wants to know how it stands now, also after a change in Google's own calendar.
    const options = { forceRefresh: true, allowSemanticExtraction: true };
    const execution = await calendarService.run(browserRuntime, action, params, options);
    calendarService.markUsed();
    return execution;
  };
}
