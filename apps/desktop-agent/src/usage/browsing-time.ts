// The action `get_browsing_time`: what the agent may know of how long the person used which site.

import type { AIOperationFacts } from '#shared/ai/operations.ts';
import { isOneOf, listOf } from '#shared/checks.ts';
import { GENERAL_SPACE_KEY } from '#shared/home/contract.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { Reason } from '#shared/turns/reasons.ts';
import { BROWSING_INSIGHT_RANGES, type BrowsingInsightSummary } from '#shared/usage/browsing-insights.ts';
import type { Home } from '../home/contract.ts';
import type { HostLink } from '../runtime/host-link.ts';
import type { ActionRequest } from '../turns/executors/action-executor.ts';

const action = 'get_browsing_time';
/**
 * Handed to the host request as its limit. A request that fails ends in the "unavailable" refusal.
 */
const LIMIT_MS = 5000;
const MOST_SITES = 500;
const MOST_SPACES = 50;

export async function getBrowsingTime(
  { host, spaces }: { readonly host: HostLink; readonly spaces: Pick<Home, 'listSpaces'> },
  parameters: ActionRequest['parameters'],
): Promise<TaskExecution> {
  // An unknown range is not refused but read as the week: 'century' asks the host for 'week'.
  const range = isOneOf(parameters.range, BROWSING_INSIGHT_RANGES) ? parameters.range : 'week';
  // A failed request becomes null, so it ends in the same refusal as an answer that isn't ok, has
  // no summary or doesn't say whether the feature is on.
  const answer = await host.request('orvan-browsing-activity:summary', { range }, LIMIT_MS).catch(() => null);
  if (!answer?.ok || !answer.summary || typeof answer.enabled !== 'boolean') {
    return refusal(
      'browsing_time_unavailable',
      "Browsing time isn't available right now. Try again in a moment.",
    );
  }
  // Comes before the summary is read: the host may send sums along with enabled set to false, and
  // none of them may then reach the agent.
  if (!answer.enabled) {
    return refusal(
      'browsing_time_off',
      "Browsing time is off, so Ask can't use it. You can see any saved totals or turn it back on in Preferences → Browsing time.",
    );
  }
  return {
    ok: true,
    action,
    presentation: 'conversation',
    // Only shown when no checked answer can be given, so it names no figure.
    message:
      "I couldn't put together a reliable answer from your browsing time just now. Your totals are in Preferences → Browsing time.",
    extractedData: { browsingTime: await factsOf(answer.summary, spaces) } satisfies Facts,
  };
}

type Facts = Pick<AIOperationFacts<'answerBrowsingTime'>, 'browsingTime'>;

const refusal = (reason: Reason, message: string): TaskExecution => ({ ok: false, action, reason, message });

/** Sums, hosts and names of Spaces: never an address, a title or the time of a visit. */
async function factsOf(summary: BrowsingInsightSummary, spaces: Pick<Home, 'listSpaces'>) {
  const { names, open } = await nameSpaces(spaces);
  const times = new Map(summary.spaces.map(({ spaceKey, ms }) => [spaceKey, ms]));
  // Sites used in this range come first, so the cut at 500 drops those known only from the
  // previous one before them.
  const listed = [...summary.sites, ...summary.previousOnlySites].slice(0, MOST_SITES);
  const split = listed.flatMap(({ bySpace }) => bySpace.map(({ spaceKey }) => spaceKey));
  // A Set keeps the order of first insertion: Spaces with time, then those found in the split of a
  // site, then open ones. The cut at 50 therefore drops open Spaces without time first. With time
  // in 'gone' and 'x' open, the keys are 'gone', the general key, 'x'.
  const keys = [...new Set([...times.keys(), ...split, ...open])].slice(0, MOST_SPACES);

  // A site from the previous range has no ms and gets 0. Its split keeps only keys that survived
  // the cut, so that each id also stands in the list of Spaces below.
  const sites = listed.map((site) => ({
    site: site.siteKey,
    ms: 'ms' in site ? site.ms : 0,
    previousMs: site.previousMs,
    ...(site.bySpace.length > 0 && {
      spaces: site.bySpace
        .filter(({ spaceKey }) => keys.includes(spaceKey))
        .map(({ spaceKey: id, ms, previousMs }) => ({ id, ms, previousMs })),
    }),
  }));
  // The totals and site counts are taken as the host gave them and not counted again, so siteCount
  // can be higher than the number of sites listed.
  const { range, from, to, totalMs, previousTotalMs, siteCount, previousOnlySiteCount } = summary;
  return {
    range,
    from,
    to,
    trackingEnabled: true,
    totalMs,
    previousTotalMs,
    sites,
    siteCount,
    previousOnlySiteCount,
    spaces: keys.map((id) => ({ id, space: names.get(id) ?? 'Removed Space', ms: times.get(id) ?? 0 })),
    days: summary.days.map(({ day, totalMs: ms }) => ({ day, ms })),
  };
}

/** Gives the Spaces their names. With one that has no time, a question about it can be answered too. */
async function nameSpaces(spaces: Pick<Home, 'listSpaces'>) {
  // A failed listing doesn't fail the action: both results are then empty, and keys from the
  // summary are shown as 'Removed Space'. Archived Spaces are asked for because their time may
  // still be in the sums and needs a name.
  const listing = await spaces.listSpaces({ includeArchived: true }).catch(() => null);
  const own = listOf(listing?.spaces) as NonNullable<typeof listing>['spaces'];
  const general = [GENERAL_SPACE_KEY, listing?.generalSpace?.name || 'Work'] as const;
  const names = new Map<string, string>(
    listing ? [general, ...own.map(({ id, name }) => [id, name] as const)] : [],
  );
  // Archived Spaces are left out here, so they appear only if the summary itself mentions them.
  const open = listing
    ? [GENERAL_SPACE_KEY, ...own.filter((one) => !one.archivedAt).map(({ id }) => id)]
    : [];
  return { names, open };
}
