// The action `send_calendar_invite`: with the Google grant where this build can ask for one, else in Calendar's form.
import { textOf } from '#shared/checks.ts';
import { systemCalendarTimeZone } from '#shared/local-time.ts';
import type { PendingTask, TaskExecution } from '#shared/turns/execution.ts';
import type { PlannedTask, TaskInputs } from '#shared/turns/plan.ts';
import {
  type BrowserAutomation,
  holdsOwnWords,
  leaveDocument,
  leaveUnasked,
  notOpened,
  openAddress,
  readBrowserContext,
} from '../../browser/contract.ts';
import type { HostedAI } from '../../hosted/ai/hosted-ai.ts';
import { textForOthers } from '../../planner/text-for-others.ts';
import type { BrowserPage, BrowserRuntime, BrowserRuntimes } from '../../runtime/browser-runtimes.ts';
import { editedInvitation, taskOfInvitation } from '../../turns/approvals/edited-invitation.ts';
import type { ActionRequest, ExecuteAction } from '../../turns/executors/action-executor.ts';
import type { GoogleAccount } from '../google/account.ts';
import { googleCalendarAccountUrl } from '../google/addresses.ts';
import type { ApiInvites } from './api-invites.ts';
import {
  calendarInviteDraftFields,
  calendarInviteEventTiming,
  type InviteDraft,
  SEND_INVITE,
} from './invite-fields.ts';
import { calendarInviteDraftPlan } from './invite-form.ts';
import type { InviteInputs } from './invite-inputs.ts';
import { invitationPermission, invitationSubject, questionAboutTime, TIME_INVALID } from './invite-plan.ts';
import { reviewInvitation, taskUnderReview } from './invite-review.ts';
import { showsCalendar, signInRequest } from './page-meetings.ts';
import { wallTimeAt } from './zoned-time.ts';

export interface SendInviteTools {
  readonly account: GoogleAccount;
  readonly invites: ApiInvites;
  readonly inputs: InviteInputs;
  readonly ai: Pick<HostedAI, 'normalizeCalendarInviteWithBackend'>;
  readonly browser: Pick<BrowserRuntimes, 'getRuntime' | 'createPage'>;
  readonly automation: () => BrowserAutomation;
}

const REVIEW = 'Review the invitation before it is sent. Nothing has been saved or sent.';

type Draft = InviteDraft & Pick<ActionRequest['parameters'], 'approvedStateChange'>;

export function createSendInvite(tools: SendInviteTools): ExecuteAction {
  const { account, invites, inputs, ai, browser } = tools;
  /** The forms that wait for approval, by what was filled in. */
  const forms = new Map<string, BrowserPage>();

  return async function sendInvite(request) {
    const { parameters, turn } = request;
    const prepared = await inputs.prepareCalendarInviteTask(parameters, turn);
    if (!prepared.ok) {
      const { partialInputs, ...failure } = prepared;
      return {
        ...failure,
        action: SEND_INVITE,
        pendingTask: { ...(parameters as PlannedTask), ...partialInputs },
      };
    }
    const task = { ...prepared.inputs, action: SEND_INVITE, description: textForOthers(prepared.inputs) };
    const draft = await ai.normalizeCalendarInviteWithBackend(task);
    const { configured } = await account.googleCalendarApiStatus();
    const waiting: PendingTask = { ...(parameters as PlannedTask), action: SEND_INVITE };
    if (!configured) {
      // What the next message changes is what the review shows, also what was only read for it.
      const shown = { ...editedInvitation({}, task), isReadAnew: false };
      return inForm(draft, request, taskOfInvitation(waiting, shown));
    }
    const { calendarApiPlan, ...shown } = await withGrant(draft);
    if (!calendarApiPlan) return shown;
    return { ...shown, calendarApiPlan, pendingTask: taskUnderReview(waiting, calendarApiPlan) };
  };

  async function withGrant(draft: Draft): Promise<TaskExecution> {
    const {
      plan,
      needsLogin,
      authorizationUrl: url,
      reason,
      message,
    } = await invites.prepareGoogleCalendarInvite(draft);
    const stop = { ok: false, action: SEND_INVITE, needsUserInput: true, message } as const;
    if (needsLogin) {
      const signIn = { needsLogin, externalLogin: true, url, loginService: 'Google Calendar' };
      return {
        ...stop,
        ...signIn,
        reason: 'google_calendar_login_required',
        requiredPermissions: ['calendar'],
      };
    }
    if (!plan) return { ...stop, reason: reason ?? 'calendar_invite_details_invalid' };
    return draft.approvedStateChange === true
      ? invites.runGoogleCalendarInvitePlan(plan, { preferMcp: true })
      : reviewInvitation(invites, plan, REVIEW);
  }

  /**
   * The page for an invitation's form. A changed one takes the place of the earlier one: whoever pressed
   * "Save" there would send that, too. What the person has written in the form stays.
   */
  async function formPage(runtime: BrowserRuntime, turn: ActionRequest['turn']): Promise<BrowserPage> {
    const earlier = turn.isContinued && turn.pendingTask && forms.get(formKey(turn, turn.pendingTask));
    const isThere = earlier && !earlier.isClosed() && earlier.url().includes('/eventedit');
    if (!isThere || (await holdsOwnWords(earlier))) return browser.createPage(runtime, { owner: 'task' });
    await readBrowserContext(() => earlier.evaluate(leaveUnasked).catch(() => null));
    return earlier;
  }

  async function inForm(
    draft: Draft,
    { runtime: given, turn }: ActionRequest,
    pendingTask: PendingTask,
  ): Promise<TaskExecution> {
    const fields = calendarInviteDraftFields(draft);
    if (!fields) return TIME_INVALID;
    const timing = calendarInviteEventTiming(draft, fields);
    const question = questionAboutTime(timing);
    if (question) return question;
    // The form has no field for a zone: it reads a time on the user's own clock.
    const start = wallTimeAt(timing.startsAt, systemCalendarTimeZone());
    const formUrl = googleCalendarAccountUrl(turn.activeBrowserUrl, 'r/eventedit');

    const runtime = given ?? (await (turn.resolveRuntime ?? browser.getRuntime)());
    const page = await formPage(runtime, turn);
    const { browserPageOperations, runProvidedSandboxPlan, runApprovedSandboxPlan } = tools.automation();
    return browserPageOperations.run(page, async () => {
      try {
        await openAddress(runtime, page, new URL(formUrl));
      } catch (error) {
        await page.close().catch(() => {});
        return notOpened(SEND_INVITE, error);
      }
      if (!showsCalendar(page)) {
        await page.close().catch(() => {});
        return { ok: false, action: SEND_INVITE, ...signInRequest() };
      }
      const plan = calendarInviteDraftPlan({ ...fields, start }, page.url());
      const filled = await runProvidedSandboxPlan(runtime, textOf(turn.message), plan, { browserPage: page });
      if (!filled.permission) return filled;
      if (draft.approvedStateChange === true) {
        return runApprovedSandboxPlan(runtime, plan.goal, plan, {
          withBrowserPageLock: (_held, work) => work(),
        });
      }
      await leaveDocument(page);
      const key = formKey(turn, pendingTask);
      forms.set(key, page);
      page.once('close', () => forms.delete(key));
      const shown = plan.steps.flatMap(({ label, value }) => (label && value ? [{ label, value }] : []));
      const guests = { label: 'Guests', value: fields.attendees.join(', ') };
      const withoutMeet = {
        label: 'Google Meet',
        value: 'No link is added here. You can add one in Calendar.',
      };
      const zone = { label: 'Time zone', value: `${systemCalendarTimeZone()} (yours)` };
      const isConverted = start !== fields.start;
      const reviewed = [
        ...shown,
        ...(isConverted ? [zone] : []),
        guests,
        ...(draft.addGoogleMeet === true ? [withoutMeet] : []),
      ];
      const approvalPreview = { summary: REVIEW, fields: reviewed, requests: [] };
      return {
        ...filled,
        pendingTask,
        message: REVIEW,
        approvalPreview,
        permission: invitationPermission(fields.title, plan),
        subject: invitationSubject(fields.title, fields.attendees),
      };
    });
  }
}

function formKey({ threadId }: ActionRequest['turn'], task: PendingTask): string {
  const { title, startsAt, attendees }: TaskInputs = task;
  return JSON.stringify([threadId, title, startsAt, attendees]);
}
