import type { Partition } from '#shell/types/index.ts';
import type { CookieDecisions } from '../../cookies/cookie-controls.ts';
import { classifyCookie, isTrackingRole } from '../../trackers/cookie-roles.ts';
import { cookieAddress, cookieHost, traitsFromCookie } from '../../trackers/cookie-traits.ts';
import type { CookieAgentRecords } from '../memory/records.ts';

/**
 * Judges the cookies that a site wrote while its prompt was being answered, as any other: tracking ones go, the rest
 * is the site's record of the answer and stays from now on.
 */
export async function settleAnswerCookies({
  cookies,
  pageHost,
  records,
  controls,
}: {
  readonly cookies: Partition['cookies'];
  readonly pageHost: string;
  readonly records: Pick<CookieAgentRecords, 'takePendingConsentCookies' | 'confirmConsentCookie'>;
  readonly controls: Pick<CookieDecisions, 'cookiesAllowedFor'>;
}): Promise<{ readonly held: number; readonly kept: number } | undefined> {
  const held = records.takePendingConsentCookies(pageHost);
  if (held.length === 0) return undefined;
  const stored = await cookies.get().catch(() => []);
  let kept = 0;
  for (const { host, name } of held) {
    const same = stored.filter((cookie) => cookie.name === name && cookieHost(cookie) === host);
    const traits = same[0] ? traitsFromCookie(same[0]) : { name };
    const isTracking = isTrackingRole(classifyCookie({ ...traits, domain: host }, pageHost));
    if (!isTracking) records.confirmConsentCookie(host, name);
    if (!isTracking || controls.cookiesAllowedFor(pageHost) || controls.cookiesAllowedFor(host)) kept++;
    else for (const cookie of same) await cookies.remove(cookieAddress(cookie), name).catch(() => {});
  }
  return { held: held.length, kept };
}
