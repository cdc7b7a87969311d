// The action `send_calendar_invite`: with the Google grant where this build can ask for one, else in Calendar's form.
import { randomUUID } from 'node:crypto';

import { textOf } from '#shared/checks.ts';
import { systemCalendarTimeZone } from '#shared/local-time.ts';
import type { PendingTask, TaskExecution } from '#shared/turns/execution.ts';
import type { PlannedTask, TaskInputs } from '#shared/turns/plan.ts';
import {
  type BrowserAutomation,
  browserStepTarget,
  findPageOfTask,
  holdsOwnWords,
  leaveDocument,
  leaveUnasked,
  notOpened,
  openAddress,
  readBrowserContext,
  readBrowserFieldValue,
} from '../../browser/contract.ts';
import type { HostedAI } from '../../hosted/ai/hosted-ai.ts';
import { currentAITaskId } from '../../hosted/ai/scope/task-scope.ts';
import { retainedTask } from '../../planner/retained-task.ts';
import { textForOthers } from '../../planner/text-for-others.ts';
import type { BrowserPage, BrowserRuntime, BrowserRuntimes } from '../../runtime/browser-runtimes.ts';
import { editedInvitation, taskOfInvitation } from '../../turns/approvals/edited-invitation.ts';
import type { AgentTurnCore } from '../../turns/core/types.ts';
import type { ActionRequest, ExecuteAction } from '../../turns/executors/action-executor.ts';
import type { GoogleAccount } from '../google/account.ts';
import { googleCalendarAccountUrl } from '../google/addresses.ts';
import type { ApiInvites } from './api-invites.ts';
import { inspectCalendarInviteGuests } from './calendar.in-page.ts';
import { readInviteForm, withFormChanges } from './form-changes.ts';
import {
  type CalendarInviteFields,
  calendarInviteDraftFields,
  calendarInviteEventTiming,
  type InviteDraft,
  inputsOf,
  SEND_INVITE,
} from './invite-fields.ts';
import { calendarInviteDraftPlan } from './invite-form.ts';
import type { InviteInputs } from './invite-inputs.ts';
import { invitationPermission, invitationSubject, questionAboutTime, TIME_INVALID } from './invite-plan.ts';
import { reviewInvitation, taskUnderReview } from './invite-review.ts';
import { showsCalendar, signInRequest } from './page-meetings.ts';
import type { StandingForms } from './standing-forms.ts';
import { wallTimeAt } from './zoned-time.ts';

export interface SendInviteTools {
  readonly account: GoogleAccount;
  readonly invites: ApiInvites;
  readonly inputs: InviteInputs;
  readonly ai: Pick<HostedAI, 'normalizeCalendarInviteWithBackend'>;
  readonly browser: Pick<BrowserRuntimes, 'getRuntime' | 'createPage'>;
  readonly automation: () => BrowserAutomation;
  readonly forms: StandingForms;
  readonly core: () => Pick<AgentTurnCore, 'runKnownAction'>;
  /** Told when Calendar is signed in on its own page. */
  readonly noteSession: () => Promise<void>;
}

const REVIEW = 'Review the invitation before it is sent. Nothing has been saved or sent.';

/** What stands in its place once the person has done it themselves. */
const DONE_BEFORE = {
  pressed:
    'You have already sent this invitation yourself, in Calendar. Approve only to send it a second time.',
  saved_unsent:
    'You have already saved this meeting yourself, in Calendar, without sending invitations. Approving adds it a second time and sends them.',
};

const REST_OF_FORM = { label: 'Anything else', value: 'Sent as you have set it in the form' };
const FILLED_ANEW =
  'To take out a guest, the form was filled in anew. Whatever else you had set there has to be set again.';

type Draft = InviteDraft & Pick<ActionRequest['parameters'], 'approvedStateChange'>;

export function createSendInvite(tools: SendInviteTools): ExecuteAction {
  const { account, invites, inputs, ai, browser, forms, core } = tools;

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
   * The form that an invitation is about to change, or to fill in once more. Another form would stand there unseen,
   * while whoever pressed "Save" in the one on screen would send what is no longer meant.
   */
  function standingForm(turn: ActionRequest['turn'], task: PendingTask) {
    const changed = turn.isContinued && currentAITaskId();
    const again = formKey(turn, task);
    for (const [page, { taskId, key, filled, asked, guests }] of forms.standing())
      if (changed && taskId === changed) return { page, guests, earlier: filled };
      else if (key === again) return { page, guests, earlier: asked };
    return null;
  }

  /**
   * The page beside the conversation, once no invitation waits there: a task shows only the one page that it has, and a
   * form elsewhere would be filled in unseen. Whoever has left the form for another site comes back to this by "Back".
   */
  async function freePage(
    { context }: BrowserRuntime,
    { threadId, waiting }: ActionRequest['turn'],
  ): Promise<BrowserPage | null> {
    const page = threadId ? await findPageOfTask(context.pages(), threadId) : null;
    if (!page) return null;
    // Any other step may wait for its approval on that page.
    const mayLeave = waiting?.every((one) => retainedTask(one.task)?.action === SEND_INVITE);
    const form = forms.of(page);
    const isFree = form ? form.isLeft || waiting?.length === 0 : showsCalendar(page);
    return mayLeave && isFree && !(await holdsOwnWords(page)) ? page : null;
  }

  async function inForm(draft: Draft, request: ActionRequest, task: PendingTask): Promise<TaskExecution> {
    const { runtime: given, turn } = request;
    const fields = calendarInviteDraftFields(draft);
    if (!fields) return TIME_INVALID;
    const timing = calendarInviteEventTiming(draft, fields);
    const question = questionAboutTime(timing);
    if (question) return question;
    // The form has no field for a zone: it reads a time on the user's own clock.
    const start = wallTimeAt(timing.startsAt, systemCalendarTimeZone());
    const asked = { ...fields, start, attendees: fields.attendees.map((email) => email.toLowerCase()) };
    // Its fields and buttons are found by their English names.
    const formUrl = `${googleCalendarAccountUrl(turn.activeBrowserUrl, 'r/eventedit')}?hl=en`;

    const runtime = given ?? (await (turn.resolveRuntime ?? browser.getRuntime)());
    const standing = standingForm(turn, task);
    const there = standing?.page ?? (await freePage(runtime, turn));
    const page = there ?? (await browser.createPage(runtime, { owner: 'task' }));
    const giveUp = async () => there ?? page.close().catch(() => {});
    const { browserPageOperations, runProvidedSandboxPlan, runApprovedSandboxPlan } = tools.automation();
    // The turn's own lock knows that the form was opened for it, and lets the agent go on there.
    const lock = turn.withBrowserPageLock ?? browserPageOperations.run;
    const done = await lock(page, async (): Promise<TaskExecution | null> => {
      const kept = standing && (await holdsOwnWords(page)) ? standing : null;
      const known = kept && new Set([...kept.guests, ...kept.earlier.attendees]);
      const own = known && (await readInviteForm(page, [...known]));
      const invitation = own ? withFormChanges(asked, kept.earlier, own, textOf(turn.message)) : asked;
      // A guest can only be taken out with all the rest.
      const staysFilled = own?.attendees.every((guest) => invitation.attendees.includes(guest));
      const guests = new Set([...((staysFilled && kept?.guests) || []), ...asked.attendees]);
      if (!staysFilled) {
        if (forms.release(page))
          await readBrowserContext(() => page.evaluate(leaveUnasked).catch(() => null));
        try {
          await openAddress(runtime, page, new URL(formUrl));
        } catch (error) {
          await giveUp();
          return notOpened(SEND_INVITE, error);
        }
      }
      if (!showsCalendar(page)) {
        await giveUp();
        return { ok: false, action: SEND_INVITE, ...signInRequest() };
      }
      void tools.noteSession().catch(() => {});
      const form = calendarInviteDraftPlan(invitation, page.url());
      const approval = randomUUID();
      const plan = { ...form, mcpApproval: approval };
      const filled = await runProvidedSandboxPlan(runtime, textOf(turn.message), plan, { browserPage: page });
      if (!filled.permission) {
        const isKnown = await readBrowserFieldValue(page, browserStepTarget({ label: 'Title' }));
        // The agent goes on in the same page, which may be on screen by now.
        return isKnown === undefined ? null : filled;
      }
      if (draft.approvedStateChange === true) {
        return runApprovedSandboxPlan(runtime, plan.goal, plan, {
          withBrowserPageLock: (_held, work) => work(),
        });
      }
      // What the person has written there before is still theirs.
      if (!staysFilled) await leaveDocument(page);
      const pendingTask = own ? taskOfInvitation(task, inputsOf(invitation)) : task;
      const key = formKey(turn, task);
      forms.keep(page, { taskId: currentAITaskId(), guests, key, asked, filled: invitation, approval });
      // The person may have added somebody while the form was filled in.
      const { others } = await page.evaluate(inspectCalendarInviteGuests, invitation.attendees);
      const everybody = [...invitation.attendees, ...others];
      const shown = plan.steps.flatMap(({ label, value }) => (label && value ? [{ label, value }] : []));
      const invited = { label: 'Guests', value: everybody.join(', ') };
      const withoutMeet = {
        label: 'Google Meet',
        value: 'No link is added here. You can add one in Calendar.',
      };
      const zone = { label: 'Time zone', value: `${systemCalendarTimeZone()} (yours)` };
      const isConverted = start !== fields.start;
      const reviewed = [
        ...shown,
        ...(isConverted ? [zone] : []),
        invited,
        ...(draft.addGoogleMeet === true ? [withoutMeet] : []),
        ...(staysFilled ? [REST_OF_FORM] : []),
      ];
      const ownDeed = forms.ownDeed(key, turn.isContinued && currentAITaskId());
      const review = ownDeed ? DONE_BEFORE[ownDeed] : REVIEW;
      const message = own && !staysFilled ? `${review} ${FILLED_ANEW}` : review;
      const approvalPreview = { summary: message, fields: reviewed, requests: [] };
      return {
        ...filled,
        pendingTask,
        message,
        approvalPreview,
        permission: invitationPermission(invitation.title, form),
        subject: invitationSubject(invitation.title, everybody),
      };
    });
    return done ?? onUnknownForm(asked, request, formUrl);
  }

  /** Has the agent fill in a form whose fields have other names, as where Calendar speaks another language. */
  function onUnknownForm(
    { start, ...invitation }: CalendarInviteFields,
    { parameters, runtime, turn }: ActionRequest,
    formUrl: string,
  ): Promise<TaskExecution> {
    const event = { ...invitation, startsAt: new Date(start).toISOString().slice(0, 16).replace('T', ' ') };
    const task = {
      description: `Create exactly this event in Google Calendar, and send the invitation to its guests: ${JSON.stringify(event)}`,
      url_or_query: formUrl,
      sends: true,
      enforcedRisk: 'state_change',
    };
    return core().runKnownAction(runtime, 'sandboxed_browser_steps', { ...parameters, ...task }, turn);
  }
}

function formKey({ threadId }: ActionRequest['turn'], task: PendingTask): string {
  const { title, startsAt, attendees }: TaskInputs = task;
  return JSON.stringify([threadId, title, startsAt, attendees]);
}
