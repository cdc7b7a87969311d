// Actions of the catalog that are done as a browser task on the service's own site.
import { textOf } from '#shared/checks.ts';
import type { SiteUrlKey } from '#shared/policy/site-url-contract.ts';
import type { ActionId } from '#shared/turns/action-definitions.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { TaskInputs } from '#shared/turns/plan.ts';
import type { SiteAddresses } from '../hosted/policy/site-urls.ts';
import type { ActionExecutors, ActionRequest, ExecuteAction } from '../turns/executors/action-executor.ts';
import type { Permissions } from '../turns/permissions/permissions.ts';
import { withheldChange } from './approval.ts';

export interface SiteActionTools {
  readonly siteAddresses: Pick<SiteAddresses, 'siteUrl'>;
  readonly permissions: Pick<Permissions, 'hasPermissionGrant'>;
  readonly workInBrowser: ExecuteAction;
}

/** Where the work is done, and what it is. */
type SiteWork = readonly [site: SiteUrlKey, work: string];

/** The same with inputs that the work cannot do without. */
type SiteChange = readonly [site: SiteUrlKey, work: (input: (name: keyof TaskInputs) => string) => string];

const READS: Readonly<Partial<Record<ActionId, SiteWork>>> = {
  get_stripe_balance: ['stripeBalance', 'Read the Stripe balance: what is available and what is pending'],
  get_stripe_payment_schedule: ['stripeBalance', 'Read when Stripe pays out next, and how much'],
  get_stripe_transactions: [
    'stripePayments',
    'Read the latest Stripe payments: date, customer, amount and status',
  ],
  get_chartmogul_revenue_metrics: ['chartmogulReports', 'Read this month’s revenue metrics in ChartMogul'],
  get_chartmogul_customers: ['chartmogulReports', 'Read the latest customers in ChartMogul'],
};

const CHANGES: Readonly<Partial<Record<ActionId, SiteChange>>> = {
  email_chartmogul_revenue_report: [
    'chartmogulReports',
    (input) => `Email this month’s ChartMogul revenue report to ${input('recipient')}`,
  ],
  transfer_mercury_money: [
    'mercuryTransfer',
    (input) => `Transfer ${input('amount')} from Mercury to ${input('recipient')}`,
  ],
  slack_user_invite: ['slackAdmin', (input) => `Invite ${input('email')} to Slack`],
  slack_user_remove: ['slackAdmin', (input) => `Deactivate the Slack account of ${input('email')}`],
  google_workspace_user_create: [
    'googleWorkspaceAdminUsers',
    (input) => `Create the Google Workspace user ${input('email')}`,
  ],
  google_workspace_user_delete: [
    'googleWorkspaceAdminUsers',
    (input) => `Delete the Google Workspace user ${input('email')}`,
  ],
  atlassian_user_invite: ['atlassianAdmin', (input) => `Invite ${input('email')} to Atlassian`],
  atlassian_user_delete: ['atlassianAdmin', (input) => `Remove ${input('email')} from Atlassian`],
};

export function createSiteActions({
  siteAddresses,
  permissions,
  workInBrowser,
}: SiteActionTools): ActionExecutors {
  function read([site, work]: SiteWork): ExecuteAction {
    return (request) => {
      const asked = textOf(request.parameters.description);
      const description = asked ? `${work}. The user asked: ${asked}` : work;
      return onSite(request, {
        description,
        url_or_query: siteAddresses.siteUrl(site),
        enforcedRisk: 'read_only',
      });
    };
  }

  /**
   * Makes an action that changes something on a site. The user allows that before the site is opened, and
   * once more sees the step that sends it.
   */
  function change([site, work]: SiteChange): ExecuteAction {
    return async (request) => {
      const { action, parameters } = request;
      const missingFields: string[] = [];
      const label = work((name) => {
        const value = textOf(parameters[name]).trim();
        if (!value) missingFields.push(name);
        return value;
      });
      if (missingFields.length > 0) {
        const message = `I need the ${missingFields.join(' and ')} before I can do this.`;
        return { ok: false, action, needsUserInput: true, reason: 'missing_input', missingFields, message };
      }
      const url = new URL(siteAddresses.siteUrl(site));
      const name = action === 'google_workspace_user_create' && textOf(parameters.name).trim();
      const fields = name ? [{ label: 'Name', value: name }] : [];
      const withheld = await withheldChange(permissions, request, { domain: url.hostname, label, fields });
      if (withheld) return withheld;
      const description = name ? `${label}, named ${name}` : label;
      return onSite(request, {
        description,
        url_or_query: url.href,
        enforcedRisk: 'state_change',
        sends: true,
      });
    };
  }

  function onSite(request: ActionRequest, task: TaskInputs): Promise<TaskExecution> {
    return workInBrowser({ ...request, parameters: { ...request.parameters, ...task } });
  }

  return Object.fromEntries([
    ...Object.entries(READS).map(([action, work]) => [action, read(work)]),
    ...Object.entries(CHANGES).map(([action, work]) => [action, change(work)]),
  ]);
}
