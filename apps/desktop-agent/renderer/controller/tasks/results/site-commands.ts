import { membersOf } from '#shared/checks.ts';
import type { SiteUrlConfigGlobal, SiteUrlTable } from '../../../contracts/globals/utilities.ts';

/** Commands that open one of the sites whose addresses come from the service. */
export function createSiteCommands(sites: SiteUrlTable, config: SiteUrlConfigGlobal) {
  function openCommand(target: string): string {
    try {
      const address = config.resolve(sites, target);
      return address ? `open ${address}` : '';
    } catch (failure) {
      if (membersOf(failure).code !== 'PRODUCT_POLICY_UNAVAILABLE') throw failure;
      void config.load(sites).catch(() => undefined);
      return '';
    }
  }

  return Object.freeze({ openCommand });
}
