// The actions `send_email` and `send_email_batch`.

import { listOf, membersOf, textOf } from '#shared/checks.ts';
import type { MailPlan } from '#shared/integrations/contract.ts';
import { tellsOfAttachment } from '#shared/integrations/told-attachment.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { PlannedTask, TaskInputs } from '#shared/turns/plan.ts';
import type { ProductPolicy } from '../../hosted/policy/product-policy.ts';
import type { AgentTurnCore } from '../../turns/core/types.ts';
import type { ActionRequest, ExecuteAction } from '../../turns/executors/action-executor.ts';
import { canStillRun } from '../approval.ts';
import { googleSheetsSpreadsheetReference } from '../docs/sheet-text.ts';
import type { SheetsApi } from '../docs/sheets-api.ts';
import { type GoogleAccount, otherAccountNote } from '../google/account.ts';
import { GOOGLE, gmailAccountUrl } from '../google/addresses.ts';
import { googleWorkspaceAccessRequest } from '../google/permissions.ts';
import { prepareSheetEmailCampaign } from './campaign.ts';
import { emailAddressOf, type GmailSending, normalizeGmailMessages } from './send.ts';

const NEEDS_GRANT = 'Sending separate emails needs a connected Google account. Nothing was sent.';

const MOST_ROWS_NAMED = 10;

/**
 * Inputs that forget the sheet. Once its mails are told one by one, its own text would only hide what the
 * next message changes.
 */
const WITHOUT_SHEET = { url_or_query: null, subject: null, body: null, sheetRecipients: null };

/**
 * True when the input can still make its own mails from a sheet: it has the text for them and an
 * address that names a spreadsheet.
 */
const hasSheetText = ({ subject, body, url_or_query: address }: TaskInputs) =>
  Boolean(subject && body && googleSheetsSpreadsheetReference(address));

/**
 * `core` is a function, called when a mail has to go through the browser and not when the action
 * is created.
 */
export interface SendEmailTools {
  readonly account: GoogleAccount;
  readonly sending: GmailSending;
  readonly sheets: SheetsApi;
  readonly productPolicy: Pick<ProductPolicy, 'requireFeatureProductPolicy'>;
  readonly core: () => Pick<AgentTurnCore, 'runKnownAction'>;
}

export function createSendEmail({
  account,
  sending,
  sheets,
  productPolicy,
  core,
}: SendEmailTools): ExecuteAction {
  return async function sendEmail(request) {
    const { action, parameters } = request;
    const isBatch = action === 'send_email_batch';
    // The browser handles one mail at a time, so a batch goes on to `withGrant`, which reports a
    // missing grant.
    if (!isBatch && !(await account.googleCalendarApiStatus()).configured) return inMailbox(request);
    // A result that asks for permission gets the task to take up again: the original parameters
    // with the changes on top. A failure or a finished send has no permission and passes
    // unchanged.
    const underReview = (shown: TaskExecution, changes: TaskInputs) =>
      shown.permission
        ? { ...shown, pendingTask: { ...parameters, ...changes, action } as PlannedTask }
        : shown;
    const messages = listOf(parameters.messages);
    // Once a sheet was read, messages are those that were chosen of it. Before that they go out beside its own.
    const isWholeSheet = messages.length === 0 || (!parameters.sheetRecipients && hasSheetText(parameters));
    // These mails are taken as they are given, without reading the sheet. If they were chosen from
    // one, the sheet's fields are cleared in the pending task.
    if (!isBatch || !isWholeSheet) {
      const shown = await withGrant(parameters, request);
      return parameters.sheetRecipients ? underReview(shown, WITHOUT_SHEET) : shown;
    }

    const sheet = await sheets.readGoogleSheetRowsWithApi(parameters.url_or_query, ['sheets', 'gmail']);
    if (!sheet.ok) return { ...sheet, action };
    const { maxBatchMessages } = productPolicy.requireFeatureProductPolicy('workspaceOperations');
    const campaign = prepareSheetEmailCampaign({ ...parameters, rows: sheet.rows }, maxBatchMessages);
    if (campaign.ok) {
      // Whoever has a mail of their own in `messages` is left out of the sheet's. Otherwise the
      // same address would be in the batch twice, and `normalizeGmailMessages` would refuse all of
      // it.
      const own = new Set(messages.map((one) => emailAddressOf(membersOf(one).recipient)));
      const ofSheet = campaign.messages.filter(({ recipient }) => !own.has(recipient));
      const all = [...ofSheet, ...messages];
      const shown = await withGrant({ messages: all }, request, noteOnMissing(campaign.rowsWithoutAddress));
      // With mails beside the sheet, the pending task lists them all and forgets the sheet.
      // Without, it keeps the sheet and its text and notes the recipients, so `messages` stays
      // empty and the next run reads the sheet again.
      return underReview(
        shown,
        messages.length > 0
          ? { ...WITHOUT_SHEET, messages: all }
          : { sheetRecipients: ofSheet.map(({ recipient }) => recipient) },
      );
    }
    // If the campaign failed but offers choices, the task waits for a column to be named. The
    // earlier `emailColumn` is cleared so that it isn't tried again.
    const asking = { ...(parameters as PlannedTask), action, emailColumn: null, requiresEmailColumn: true };
    return { ...campaign, action, ...(campaign.choices && { pendingTask: asking }) };
  };

  async function withGrant(
    input: TaskInputs,
    { action, parameters }: ActionRequest,
    note = '',
  ): Promise<TaskExecution> {
    // The outcomes are told apart in this order: a sign-in is needed, no plan came about, the plan
    // is approved and sent, or it is put up for review.
    const { plan, needsLogin, authorizationUrl, reason, message } = await sending.prepareGmailSend(input);
    if (needsLogin) {
      return googleWorkspaceAccessRequest(action, 'Gmail', ['gmail'], authorizationUrl);
    }
    if (!plan) {
      return {
        ok: false,
        action,
        reason: reason ?? 'gmail_oauth_not_configured',
        message: message ?? NEEDS_GRANT,
      };
    }
    // Nothing but a literal `true` sends here, so a text such as "true" still leads to a review.
    if (parameters.approvedStateChange === true) return sending.runGmailSendPlan(plan);
    const isWithoutFile = listOf(plan.messages).some((one) => tellsOfAttachment(textOf(membersOf(one).body)));
    const missing = isWithoutFile ? ' No file is attached to it.' : '';
    // `note` and `missing` bring their own leading space, so either can be empty without leaving a
    // gap.
    const review = `Review ${nameOf(plan)} from ${plan.accountEmail}.${note}${missing}`;
    return reviewRequest(plan, `${review} Nothing has been sent.`);
  }

  /**
   * Sends a mail on Gmail's page. Without a grant the agent writes it there, and asks before it presses Send.
   */
  async function inMailbox({
    action,
    parameters,
    browserRuntime,
    turn,
  }: ActionRequest): Promise<TaskExecution> {
    // The same checks as for the API apply, so an address, subject or body that would be refused
    // there is refused before a browser starts.
    const checked = normalizeGmailMessages(parameters, productPolicy);
    if (!checked.ok) return { ...checked, action };
    if (checked.messages.length > 1)
      return { ok: false, action, reason: 'gmail_oauth_not_configured', message: NEEDS_GRANT };
    // Written as JSON, the subject and body keep their line breaks and quotes, and it stays clear
    // where each begins and ends.
    const description = `Compose and send exactly this email in Gmail: ${JSON.stringify(checked.messages[0])}`;
    const task = { description, url_or_query: gmailAccountUrl(turn.activeBrowserUrl), sends: true };
    // The order matters: the description and address made here replace those of the input, and the
    // risk comes last so that the parameters can't lower it.
    const inputs = { ...parameters, ...task, enforcedRisk: 'state_change' };
    // The turn knows which browser is the task's, and holds the lock of the tab that the user has open.
    return core().runKnownAction(browserRuntime, 'sandboxed_browser_steps', inputs, turn);
  }
}

/**
 * Sends what was approved. As long as nothing of it could be sent it waits as it is, asked for anew it would be written
 * anew; and so it does, for another yes, when it would go out from another account.
 */
export async function sendReviewedMail(
  sending: GmailSending,
  plan: MailPlan,
  accountEmail: () => Promise<string | null>,
): Promise<TaskExecution> {
  const execution = await sending.runGmailSendPlan(plan);
  // A batch that stopped halfway offers its rest itself.
  if (execution.reason === 'google_workspace_account_changed' && !execution.pendingTask) {
    // The fingerprint covers the messages and not the account, so the plan stays valid with
    // another address in it. The person is asked again because the sender they saw has changed.
    const ofAccount = { ...plan, accountEmail: await accountEmail() };
    return reviewRequest(ofAccount, otherAccountNote(ofAccount.accountEmail));
  }
  if (!canStillRun(execution)) return execution;
  const { loginService, requiredPermissions } = execution;
  // The plan goes back unchanged, with the reason it couldn't be sent as the message and the
  // failed attempt's sign-in details beside it.
  return { ...reviewRequest(plan, textOf(execution.message)), loginService, requiredPermissions };
}

/**
 * Twelve rows are told as the first ten "and 2 more", and no rows give the empty text.
 */
function noteOnMissing(rows: readonly number[]): string {
  if (rows.length === 0) return '';
  const named = rows.slice(0, MOST_ROWS_NAMED).join(', ');
  const more = rows.length > MOST_ROWS_NAMED ? ` and ${rows.length - MOST_ROWS_NAMED} more` : '';
  return ` Left out, without a valid email address: ${rows.length === 1 ? 'row' : 'rows'} ${named}${more}.`;
}

function nameOf({ messages }: MailPlan): string {
  const count = listOf(messages).length;
  return count === 1 ? 'this email' : `${count} separate emails`;
}

/**
 * Builds the question and carries the plan along in `gmailApiPlan`, so that a yes sends what was
 * shown. The permission's scope is the plan's fingerprint, which ties that yes to these messages.
 */
function reviewRequest(plan: MailPlan, message: string): TaskExecution {
  const messages = listOf(plan.messages);
  const action = messages.length === 1 ? 'send_email' : 'send_email_batch';
  // `ok` is false although nothing went wrong, because nothing has been sent yet; `reason` tells
  // this apart from a failure.
  return {
    ok: false,
    action,
    reason: 'permission_required',
    needsUserInput: true,
    message,
    permission: {
      action,
      risk: 'sensitive_state_change',
      domain: GOOGLE.gmailHost,
      scope: textOf(plan.fingerprint),
      label: `Send ${nameOf(plan)}`,
    },
    subject: {
      what: messages.length === 1 ? 'Send an email' : `Send ${messages.length} separate emails`,
      where: `Gmail, from ${textOf(plan.accountEmail)}`,
      toWhom: messages.map((each) => textOf(membersOf(each).recipient)),
    },
    approvalPreview: { kind: 'email_messages', messages },
    gmailApiPlan: plan,
  };
}
