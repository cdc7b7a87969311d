// Actions of the catalog that are done as a browser task on the service's own site.
import { type JsonRecord, textOf } from '#shared/checks.ts';
import type { SiteUrlKey } from '#shared/policy/site-url-contract.ts';
import type { ActionId } from '#shared/turns/action-definitions.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { SiteAddresses } from '../hosted/policy/site-urls.ts';
import type { ActionExecutors, ActionRequest, ExecuteAction } from '../turns/executors/action-executor.ts';
import type { Permissions } from '../turns/permissions/permissions.ts';
import { withheldChange } from './approval.ts';

export interface SiteActionTools {
  readonly siteAddresses: Pick<SiteAddresses, 'siteUrl'>;
  readonly permissions: Pick<Permissions, 'hasPermissionGrant'>;
  readonly workInBrowser: ExecuteAction;
}

/** Where the work is done, and what it is. `{field}` stands for an input that the work cannot do without. */
type SiteWork = readonly [site: SiteUrlKey, work: string];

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

const CHANGES: Readonly<Partial<Record<ActionId, SiteWork>>> = {
  email_chartmogul_revenue_report: [
    'chartmogulReports',
    'Email this month’s ChartMogul revenue report to {recipient}',
  ],
  transfer_mercury_money: ['mercuryTransfer', 'Transfer {amount} from Mercury to {recipient}'],
  slack_user_invite: ['slackAdmin', 'Invite {email} to Slack'],
  slack_user_remove: ['slackAdmin', 'Deactivate the Slack account of {email}'],
  google_workspace_user_create: ['googleWorkspaceAdminUsers', 'Create the Google Workspace user {email}'],
  google_workspace_user_delete: ['googleWorkspaceAdminUsers', 'Delete the Google Workspace user {email}'],
  atlassian_user_invite: ['atlassianAdmin', 'Invite {email} to Atlassian'],
  atlassian_user_delete: ['atlassianAdmin', 'Remove {email} from Atlassian'],
};

const FIELD = /\{(\w+)\}/g;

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

  /** The user allows the change before the site is opened, and once more sees the step that sends it. */
  function change([site, work]: SiteWork): ExecuteAction {
    return async (request) => {
      const { action } = request;
      const parameters: JsonRecord = request.parameters;
      const input = (field = '') => textOf(parameters[field]).trim();
      const missingFields = [...work.matchAll(FIELD)]
        .map(([, field]) => field)
        .filter((field) => !input(field));
      if (missingFields.length > 0) {
        const message = `I need the ${missingFields.join(' and ')} before I can do this.`;
        return { ok: false, action, needsUserInput: true, reason: 'missing_input', missingFields, message };
      }
      const url = new URL(siteAddresses.siteUrl(site));
      const label = work.replace(FIELD, (_, field) => input(field));
      const name = action === 'google_workspace_user_create' && input('name');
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

  function onSite(request: ActionRequest, task: JsonRecord): Promise<TaskExecution> {
    return workInBrowser({ ...request, parameters: { ...request.parameters, ...task } });
  }

  return Object.fromEntries([
    ...Object.entries(READS).map(([action, work]) => [action, read(work)]),
    ...Object.entries(CHANGES).map(([action, work]) => [action, change(work)]),
  ]);
}
