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
import { currentAITaskId } from '../../hosted/ai/scope/task-scope.ts';
import { textForOthers } from '../../planner/text-for-others.ts';
import type { BrowserPage, BrowserRuntime, BrowserRuntimes } from '../../runtime/browser-runtimes.ts';
import { editedInvitation, taskOfInvitation } from '../../turns/approvals/edited-invitation.ts';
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

const REST_OF_FORM = { label: 'Anything else', value: 'Sent as you have set it in the form' };
const FILLED_ANEW =
  'To take out a guest, the form was filled in anew. Whatever else you had set there has to be set again.';

interface FilledForm {
  readonly threadId: string | undefined;
  /** Stays the same while the invitation changes, also over a question in between. */
  readonly taskId: string | undefined;
  /** Whoever the requests put into it, also by a change that failed later. */
  readonly guests: Set<string>;
  readonly key: string;
  /** As the request had it. */
  readonly asked: CalendarInviteFields;
  /** With what the person had changed there by then. */
  readonly filled: CalendarInviteFields;
}

type Draft = InviteDraft & Pick<ActionRequest['parameters'], 'approvedStateChange'>;

export function createSendInvite(tools: SendInviteTools): ExecuteAction {
  const { account, invites, inputs, ai, browser } = tools;
  /** The pages whose forms were filled in for approval. */
  const forms = new Map<BrowserPage, FilledForm>();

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
    const open = [...forms].filter(([page]) => page.url().includes('/eventedit')).toReversed();
    for (const [page, { taskId, key, filled, asked, guests }] of open)
      if (changed && taskId === changed) return { page, guests, earlier: filled };
      else if (key === again) return { page, guests, earlier: asked };
    return null;
  }

  /** The page of an earlier invitation that no longer waits: a task shows only the one page that it has. */
  async function freePage({ threadId, waiting }: ActionRequest['turn']): Promise<BrowserPage | null> {
    if (!threadId || waiting?.length !== 0) return null;
    const ofThread = [...forms].findLast(
      ([page, form]) => form.threadId === threadId && !page.isClosed() && showsCalendar(page),
    );
    const page = ofThread?.[0];
    return page && !(await holdsOwnWords(page)) ? page : null;
  }

  async function newPage(runtime: BrowserRuntime): Promise<BrowserPage> {
    const page = await browser.createPage(runtime, { owner: 'task' });
    page.once('close', () => forms.delete(page));
    return page;
  }

  async function inForm(
    draft: Draft,
    { runtime: given, turn }: ActionRequest,
    task: PendingTask,
  ): Promise<TaskExecution> {
    const fields = calendarInviteDraftFields(draft);
    if (!fields) return TIME_INVALID;
    const timing = calendarInviteEventTiming(draft, fields);
    const question = questionAboutTime(timing);
    if (question) return question;
    // The form has no field for a zone: it reads a time on the user's own clock.
    const start = wallTimeAt(timing.startsAt, systemCalendarTimeZone());
    const asked = { ...fields, start, attendees: fields.attendees.map((email) => email.toLowerCase()) };
    const formUrl = googleCalendarAccountUrl(turn.activeBrowserUrl, 'r/eventedit');

    const runtime = given ?? (await (turn.resolveRuntime ?? browser.getRuntime)());
    const standing = standingForm(turn, task);
    const page = standing?.page ?? (await freePage(turn)) ?? (await newPage(runtime));
    const { browserPageOperations, runProvidedSandboxPlan, runApprovedSandboxPlan } = tools.automation();
    return browserPageOperations.run(page, async () => {
      const kept = standing && (await holdsOwnWords(page)) ? standing : null;
      const known = kept && new Set([...kept.guests, ...kept.earlier.attendees]);
      const own = known && (await readInviteForm(page, [...known]));
      const invitation = own ? withFormChanges(asked, kept.earlier, own, textOf(turn.message)) : asked;
      // A guest can only be taken out with all the rest.
      const staysFilled = own?.attendees.every((guest) => invitation.attendees.includes(guest));
      const guests = (staysFilled && kept?.guests) || new Set<string>();
      for (const guest of asked.attendees) guests.add(guest);
      if (!staysFilled) {
        if (forms.delete(page)) await readBrowserContext(() => page.evaluate(leaveUnasked).catch(() => null));
        try {
          await openAddress(runtime, page, new URL(formUrl));
        } catch (error) {
          await page.close().catch(() => {});
          return notOpened(SEND_INVITE, error);
        }
      }
      if (!showsCalendar(page)) {
        await page.close().catch(() => {});
        return { ok: false, action: SEND_INVITE, ...signInRequest() };
      }
      const plan = calendarInviteDraftPlan(invitation, page.url());
      const filled = await runProvidedSandboxPlan(runtime, textOf(turn.message), plan, { browserPage: page });
      if (!filled.permission) return filled;
      if (draft.approvedStateChange === true) {
        return runApprovedSandboxPlan(runtime, plan.goal, plan, {
          withBrowserPageLock: (_held, work) => work(),
        });
      }
      // What the person has written there before is still theirs.
      if (!staysFilled) await leaveDocument(page);
      const pendingTask = own ? taskOfInvitation(task, inputsOf(invitation)) : task;
      forms.set(page, {
        threadId: turn.threadId,
        taskId: currentAITaskId(),
        guests,
        key: formKey(turn, task),
        asked,
        filled: invitation,
      });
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
      const message = own && !staysFilled ? `${REVIEW} ${FILLED_ANEW}` : REVIEW;
      const approvalPreview = { summary: message, fields: reviewed, requests: [] };
      return {
        ...filled,
        pendingTask,
        message,
        approvalPreview,
        permission: invitationPermission(invitation.title, plan),
        subject: invitationSubject(invitation.title, everybody),
      };
    });
  }
}

/** What a form holds, as a task's inputs. */
const inputsOf = ({ title, description, attendees, start, durationMinutes }: CalendarInviteFields) => ({
  title,
  description,
  attendees: attendees.join(', '),
  startsAt: new Date(start).toISOString().slice(0, 16).replace('T', ' '),
  timeZone: systemCalendarTimeZone(),
  durationMinutes,
});

function formKey({ threadId }: ActionRequest['turn'], task: PendingTask): string {
  const { title, startsAt, attendees }: TaskInputs = task;
  return JSON.stringify([threadId, title, startsAt, attendees]);
}
