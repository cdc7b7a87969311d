/*
 * Keeps one list in memory: refresh loads it, filters it by host and replaces it, while
 * getWorkflows reads it without waiting.
 */
import { createEpoch } from '#shared/epoch.ts';
import { isWithinDomain, webHost } from '#shared/web/web-url.ts';
import type { PromotedWorkflow } from '#shared/workflows/contract.ts';
import type { ApiGlobal } from '../../contracts/globals/api.ts';
import { uniqueCommands } from '../../page/utilities/text-utils.ts';

export type PromotedWorkflows = ReturnType<typeof createPromotedWorkflows>;

/** The frequent automations, narrowed to the website that the user looks at. None when they can't be loaded. */
export function createPromotedWorkflows(api: Pick<ApiGlobal, 'json'>, activePageUrl: () => string) {
  const loads = createEpoch();
  let current: readonly PromotedWorkflow[] = [];

  async function refresh(): Promise<readonly PromotedWorkflow[]> {
    // Of overlapping refreshes the latest one sets the list. An overtaken one returns whatever the
    // list holds by then.
    const isLatest = loads.begin();
    const { workflows = [] } = (await api.json('/api/workflows/promoted').catch(() => null)) ?? {};
    const shown = webHost(activePageUrl());
    const fits = ({ contextUrl, browserStartUrl }: PromotedWorkflow) => {
      const own = webHost(contextUrl || browserStartUrl);
      // With no host on screen everything fits. Otherwise either host may lie within the other:
      // shop.example and orders.shop.example match both ways round.
      return !shown || (own !== '' && (isWithinDomain(shown, own) || isWithinDomain(own, shown)));
    };
    if (isLatest()) current = uniqueCommands(workflows.filter(fits));
    return current;
  }

  return Object.freeze({ refresh, getWorkflows: () => current });
}
