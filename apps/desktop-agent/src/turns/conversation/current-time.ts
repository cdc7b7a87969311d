/** Answers what time it is, in the zone that was asked for or else in the computer's own. */
export function getCurrentTime({ timeZone }: { timeZone?: unknown } = {}, now = new Date()) {
  const clock = clockIn(String(timeZone ?? '').trim() || undefined);
  return {
    ok: true,
    action: 'get_current_time',
    message: `The current time is ${clock.format(now)}.`,
    timeZone: clock.resolvedOptions().timeZone,
    timestamp: now.toISOString(),
  } as const;
}

function clockIn(timeZone?: string): Intl.DateTimeFormat {
  try {
    return new Intl.DateTimeFormat('en-US', { dateStyle: 'full', timeStyle: 'long', timeZone });
  } catch {
    return clockIn();
  }
}
