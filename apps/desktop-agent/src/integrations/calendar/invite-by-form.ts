// Invites through Calendar's own form, where this build can't ask for a grant. The invitation waits there for its approval.
import { randomUUID } from 'node:crypto';

import type { SandboxBrowserPlan } from '#shared/browser/plan.ts';
import { textOf } from '#shared/checks.ts';
import { systemCalendarTimeZone } from '#shared/local-time.ts';
import type { PendingTask, TaskExecution } from '#shared/turns/execution.ts';
import type { TaskInputs } from '#shared/turns/plan.ts';
import type { OwnDeed } from '#shared/turns/proposal.ts';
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
import { currentAITaskId } from '../../hosted/ai/scope/task-scope.ts';
import { retainedTask } from '../../planner/retained-task.ts';
import type { BrowserPage, BrowserRuntime, BrowserRuntimes } from '../../runtime/browser-runtimes.ts';
import { taskOfInvitation } from '../../turns/approvals/edited-invitation.ts';
import type { AgentTurnCore } from '../../turns/core/types.ts';
import type { ActionRequest } from '../../turns/executors/action-executor.ts';
import { googleCalendarAccountUrl } from '../google/addresses.ts';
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
import { invitationPermission, invitationSubject, questionAboutTime, TIME_INVALID } from './invite-plan.ts';
import { showsCalendar, signInRequest } from './page-meetings.ts';
import type { FilledForm, StandingForms } from './standing-forms.ts';
import { wallTimeAt } from './zoned-time.ts';

export interface InviteByFormTools {
  readonly browser: Pick<BrowserRuntimes, 'getRuntime' | 'createPage'>;
  readonly automation: () => BrowserAutomation;
  readonly forms: StandingForms;
  readonly core: () => Pick<AgentTurnCore, 'runKnownAction'>;
  /** Told when Calendar is signed in on its own page. */
  readonly noteSession: () => Promise<void>;
}

/** A settled invitation. It is sent at once when the person has approved it before. */
export type ApprovableDraft = InviteDraft & Pick<ActionRequest['parameters'], 'approvedStateChange'>;

type Turn = ActionRequest['turn'];

/** An invitation on its way into a form. */
interface FormJob {
  readonly draft: ApprovableDraft;
  readonly task: PendingTask;
  readonly turn: Turn;
  readonly browserRuntime: BrowserRuntime;
  readonly page: BrowserPage;
  /** Whether the page was made for it. */
  readonly isNewPage: boolean;
  readonly formUrl: string;
  /** As it is asked for, on the user's own clock. */
  readonly asked: CalendarInviteFields;
  /** Whether it was asked for on another clock. */
  readonly isConverted: boolean;
}

/** The form of an earlier invitation, in which the person may have written since. */
interface StandingForm {
  readonly page: BrowserPage;
  readonly guests: FilledForm['guests'];
  readonly earlier: CalendarInviteFields;
}

/** The invitation as it goes into the form. */
interface SettledForm {
  readonly invitation: CalendarInviteFields;
  readonly guests: FilledForm['guests'];
  /** Whether it has changes that the person made in the form. */
  readonly hasOwnChanges: boolean;
  /** Whether the form can stay as it is filled in, with all else that the person has set there. */
  readonly staysFilled: boolean;
}

export const REVIEW = 'Review the invitation before it is sent. Nothing has been saved or sent.';

/** What stands in its place once the person has done it themselves. */
const DONE_BEFORE = {
  pressed:
    'You have already sent this invitation yourself, in Calendar. Approve only to send it a second time.',
  saved_unsent:
    'You have already saved this meeting yourself, in Calendar, without sending invitations. Approving adds it a second time and sends them.',
};

const REST_OF_FORM = { label: 'Anything else', value: 'Sent as you have set it in the form' };
const WITHOUT_MEET = { label: 'Google Meet', value: 'No link is added here. You can add one in Calendar.' };
const FILLED_ANEW =
  'To take out a guest, the form was filled in anew. Whatever else you had set there has to be set again.';

export function createInviteByForm(tools: InviteByFormTools) {
  const { browser, automation, forms, core, noteSession } = tools;

  /** Fills an invitation into a form on a page of the task, and asks for leave to send it. */
  return async function inviteByForm(
    draft: ApprovableDraft,
    request: ActionRequest,
    task: PendingTask,
  ): Promise<TaskExecution> {
    const { browserRuntime: given, turn } = request;
    const fields = calendarInviteDraftFields(draft);
    if (!fields) return TIME_INVALID;
    const timing = calendarInviteEventTiming(draft, fields);
    const question = questionAboutTime(timing);
    if (question) return question;
    // The form has no field for a zone: it reads a time on the user's own clock.
    const start = wallTimeAt(timing.startsAt, systemCalendarTimeZone());
    const isConverted = start !== fields.start;
    const asked = { ...fields, start, attendees: fields.attendees.map((email) => email.toLowerCase()) };
    // Its fields and buttons are found by their English names.
    const formUrl = `${googleCalendarAccountUrl(turn.activeBrowserUrl, 'r/eventedit')}?hl=en`;

    const browserRuntime = given ?? (await (turn.resolveRuntime ?? browser.getRuntime)());
    const standing = standingForm(turn, task);
    const there = standing?.page ?? (await freePage(browserRuntime, turn));
    const page = there ?? (await browser.createPage(browserRuntime, { owner: 'task' }));
    const job = {
      draft,
      task,
      turn,
      browserRuntime,
      page,
      isNewPage: !there,
      formUrl,
      asked,
      isConverted,
    };
    // The turn's own lock knows that the form was opened for it, and lets the agent go on there.
    const lock = turn.withBrowserPageLock ?? automation().browserPageOperations.run;
    const done = await lock(page, async (): Promise<TaskExecution | null> => {
      const settled = await settleWithForm(job, standing);
      return (await reachForm(job, settled)) ?? fillIn(job, settled);
    });
    return done ?? onUnknownForm(asked, request, formUrl);
  };

  /**
   * The form that an invitation is about to change, or to fill in once more. Another form would stand there unseen,
   * while whoever pressed "Save" in the one on screen would send what is no longer meant.
   */
  function standingForm(turn: Turn, task: PendingTask): StandingForm | null {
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
    { threadId, waiting }: Turn,
  ): Promise<BrowserPage | null> {
    const page = threadId ? await findPageOfTask(context.pages(), threadId) : null;
    if (!page) return null;
    // Any other step may wait for its approval on that page.
    const mayLeave = waiting?.every((one) => retainedTask(one.task)?.action === SEND_INVITE);
    const form = forms.of(page);
    const isFree = form ? form.isLeft || waiting?.length === 0 : showsCalendar(page);
    return mayLeave && isFree && !(await holdsOwnWords(page)) ? page : null;
  }

  /** Opens an empty form, unless the one there can stay as it is. Gives what to say when there is none. */
  async function reachForm(
    { browserRuntime, page, isNewPage, formUrl }: FormJob,
    { staysFilled }: SettledForm,
  ): Promise<TaskExecution | null> {
    const giveUp = async () => isNewPage && page.close().catch(() => {});
    if (!staysFilled) {
      if (forms.release(page)) await readBrowserContext(() => page.evaluate(leaveUnasked).catch(() => null));
      try {
        await openAddress(browserRuntime, page, new URL(formUrl));
      } catch (error) {
        await giveUp();
        return notOpened(SEND_INVITE, error);
      }
    }
    if (showsCalendar(page)) return null;
    await giveUp();
    return { ok: false, action: SEND_INVITE, ...signInRequest() };
  }

  /** Fills the form in, up to the button that sends. Null when its fields aren't found. */
  async function fillIn(job: FormJob, settled: SettledForm): Promise<TaskExecution | null> {
    const { draft, turn, browserRuntime, page } = job;
    void noteSession().catch(() => {});
    const { runProvidedSandboxPlan, runApprovedSandboxPlan } = automation();
    const form = calendarInviteDraftPlan(settled.invitation, page.url());
    const approval = randomUUID();
    const plan = { ...form, mcpApproval: approval };
    const filled = await runProvidedSandboxPlan(browserRuntime, textOf(turn.message), plan, {
      browserPage: page,
    });
    if (!filled.permission) {
      const isKnown = await readBrowserFieldValue(page, browserStepTarget({ label: 'Title' }));
      // The agent goes on in the same page, which may be on screen by now.
      return isKnown === undefined ? null : filled;
    }
    if (draft.approvedStateChange === true) {
      return runApprovedSandboxPlan(browserRuntime, plan.goal, plan, {
        withBrowserPageLock: (_held, work) => work(),
      });
    }
    // What the person has written there before is still theirs.
    if (!settled.staysFilled) await leaveDocument(page);
    return { ...filled, ...(await awaitApproval(job, settled, form, approval)) };
  }

  /** Keeps the filled form until it is left, and gives what the person is shown of it. */
  async function awaitApproval(
    job: FormJob,
    settled: SettledForm,
    form: SandboxBrowserPlan,
    approval: string,
  ): Promise<Partial<TaskExecution>> {
    const { task, turn, page, asked } = job;
    const { invitation, guests, hasOwnChanges } = settled;
    const key = formKey(turn, task);
    forms.keep(page, { taskId: currentAITaskId(), guests, key, asked, filled: invitation, approval });
    // The person may have added somebody while the form was filled in.
    const { others } = await page.evaluate(inspectCalendarInviteGuests, invitation.attendees);
    const everybody = [...invitation.attendees, ...others];
    const message = requestForLeave(settled, forms.ownDeed(key, turn.isContinued && currentAITaskId()));
    return {
      pendingTask: hasOwnChanges ? taskOfInvitation(task, inputsOf(invitation)) : task,
      message,
      approvalPreview: {
        summary: message,
        fields: reviewedFields(job, settled, form, everybody),
        requests: [],
      },
      permission: invitationPermission(invitation.title, form),
      subject: invitationSubject(invitation.title, everybody),
    };
  }

  /** Has the agent fill in a form whose fields have other names, as where Calendar speaks another language. */
  function onUnknownForm(
    { start, ...invitation }: CalendarInviteFields,
    { parameters, browserRuntime, turn }: ActionRequest,
    formUrl: string,
  ): Promise<TaskExecution> {
    const event = { ...invitation, startsAt: new Date(start).toISOString().slice(0, 16).replace('T', ' ') };
    const task = {
      description: `Create exactly this event in Google Calendar, and send the invitation to its guests: ${JSON.stringify(event)}`,
      url_or_query: formUrl,
      sends: true,
      enforcedRisk: 'state_change',
    };
    return core().runKnownAction(browserRuntime, 'sandboxed_browser_steps', { ...parameters, ...task }, turn);
  }
}

/** The invitation that is asked for, with what the person has changed in the form where the earlier one stands. */
async function settleWithForm(
  { page, turn, asked }: FormJob,
  standing: StandingForm | null,
): Promise<SettledForm> {
  if (!standing || !(await holdsOwnWords(page))) {
    return {
      invitation: asked,
      guests: new Set(asked.attendees),
      hasOwnChanges: false,
      staysFilled: false,
    };
  }
  const { guests, earlier } = standing;
  const form = await readInviteForm(page, [...new Set([...guests, ...earlier.attendees])]);
  const invitation = withFormChanges(asked, earlier, form, textOf(turn.message));
  // A guest can only be taken out with all the rest.
  const staysFilled = form.attendees.every((guest) => invitation.attendees.includes(guest));
  return {
    invitation,
    guests: new Set([...(staysFilled ? guests : []), ...asked.attendees]),
    hasOwnChanges: true,
    staysFilled,
  };
}

function requestForLeave({ hasOwnChanges, staysFilled }: SettledForm, ownDeed: OwnDeed | undefined): string {
  const review = ownDeed ? DONE_BEFORE[ownDeed] : REVIEW;
  return hasOwnChanges && !staysFilled ? `${review} ${FILLED_ANEW}` : review;
}

/** What the review shows: the form's fields, and what else the person should know before it is sent. */
function reviewedFields(
  { draft, isConverted }: FormJob,
  { staysFilled }: SettledForm,
  { steps }: SandboxBrowserPlan,
  everybody: readonly string[],
) {
  const filledIn = steps.flatMap(({ label, value }) => (label && value ? [{ label, value }] : []));
  const zone = { label: 'Time zone', value: `${systemCalendarTimeZone()} (yours)` };
  return [
    ...filledIn,
    ...(isConverted ? [zone] : []),
    { label: 'Guests', value: everybody.join(', ') },
    ...(draft.addGoogleMeet === true ? [WITHOUT_MEET] : []),
    ...(staysFilled ? [REST_OF_FORM] : []),
  ];
}

function formKey({ threadId }: Turn, task: PendingTask): string {
  const { title, startsAt, attendees }: TaskInputs = task;
  return JSON.stringify([threadId, title, startsAt, attendees]);
}
