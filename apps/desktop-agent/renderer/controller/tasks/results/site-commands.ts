import { membersOf } from '#shared/checks.ts';
import type { SiteUrlConfigGlobal, SiteUrlKey, SiteUrlTable } from '../../../contracts/globals/utilities.ts';

/** Where each service lets the user give access. */
const AUTHORIZATION_SITES: Readonly<Record<string, SiteUrlKey>> = Object.freeze({
  atlassianAdmin: 'atlassianAdmin',
  gmail: 'gmailInbox',
  googleWorkspaceAdmin: 'googleWorkspaceAdmin',
  jira: 'atlassianHome',
  slack: 'slackHome',
  spotify: 'spotifyHome',
  stripe: 'stripeHome',
  youtubeMusic: 'youtubeMusicHome',
});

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

  return Object.freeze({
    openCommand,
    authUrlForTarget(target: string): string {
      const key = Object.hasOwn(AUTHORIZATION_SITES, target) ? AUTHORIZATION_SITES[target] : undefined;
      return (key && sites[key]) ?? '';
    },
  });
}
