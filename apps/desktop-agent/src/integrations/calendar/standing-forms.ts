// Calendar's own forms in which invitations wait for approval, and what the person does there meanwhile.
import { isDeepStrictEqual } from 'node:util';

import { scheduleQuietly } from '#common/schedule.ts';
import type { PendingTask } from '#shared/turns/execution.ts';
import type { OwnDeed } from '#shared/turns/proposal.ts';
import type { BrowserAutomation, RunPlanStep } from '../../browser/contract.ts';
import { retainedTask } from '../../planner/retained-task.ts';
import type { BrowserPage } from '../../runtime/browser-runtimes.ts';
import { taskOfInvitation } from '../../turns/approvals/edited-invitation.ts';
import { tellVoidApproval } from '../../turns/approvals/void-approvals.ts';
import { awaitButtonPress } from './calendar.in-page.ts';
import { readInviteForm, withFormChanges } from './form-changes.ts';
import { type CalendarInviteFields, inputsOf, SEND_INVITE } from './invite-fields.ts';

export interface FilledForm {
  /** Stays the same while the invitation changes, also over a question in between. */
  readonly taskId: string | undefined;
  /** Whoever the requests put into it, also by a change that failed later. */
  readonly guests: ReadonlySet<string>;
  /** What was asked for, as a repeated request has it again. */
  readonly key: string;
  readonly asked: CalendarInviteFields;
  /** With what the person had changed there by then. */
  filled: CalendarInviteFields;
  /** The name of the approval that it waits for. */
  readonly approval: string;
  isLeft?: boolean;
}

export type StandingForms = ReturnType<typeof createStandingForms>;

/** The answers to Calendar's questions after "Save". All of them create the event, one without telling the guests. */
const SENDS = /^(?:send|invite (?:all|external) guests)$/i;
const SENDS_NOTHING = /^don.t send$/i;
/** How long a press may take to be told here. The form can be left before that. */
const PRESS_LEAD_MS = 300;
const READ_MS = 5000;

export function createStandingForms(
  operations: () => BrowserAutomation['browserPageOperations'],
  calendarChanged: () => void,
) {
  const forms = new Map<BrowserPage, FilledForm>();
  /** What the person has done with what was asked for, and with the tasks. */
  const ownDeeds = new Map<string | undefined, OwnDeed>();
  /** The pages on which we press what was approved. */
  const submitting = new WeakSet<BrowserPage>();

  const isStanding = ([page, { isLeft }]: readonly [BrowserPage, FilledForm]) => !isLeft && !page.isClosed();

  /** Keeps a form whose invitation waits from now on, until it is left. */
  function keep(page: BrowserPage, form: FilledForm): void {
    forms.set(page, form);
    let pressed = '';
    const isKept = () => forms.get(page) === form && !form.isLeft;

    function leave(isGone: boolean): void {
      page.off('framenavigated', onNavigated).off('domcontentloaded', onGone).off('close', onGone);
      if (!isKept()) return;
      form.isLeft = true;
      if (page.isClosed()) forms.delete(page);
      if (submitting.has(page)) return;
      scheduleQuietly(() => {
        // "Save" alone only asks, unless nobody is invited any more.
        const isSaved = SENDS_NOTHING.test(pressed) || (!isGone && /^save$/i.test(pressed));
        const deed = SENDS.test(pressed) ? 'pressed' : isSaved ? 'saved_unsent' : null;
        if (deed) {
          ownDeeds.set(form.key, deed).set(form.taskId, deed);
          calendarChanged();
        }
        tellVoidApproval(form.approval, deed);
      }, PRESS_LEAD_MS);
    }
    const onGone = () => leave(true);
    const onNavigated = () => void (page.url().includes('/eventedit') || leave(false));
    page.on('framenavigated', onNavigated).on('domcontentloaded', onGone).on('close', onGone);

    async function notePresses(): Promise<void> {
      while (isKept()) {
        const name = await page.evaluate(awaitButtonPress);
        if (!submitting.has(page)) pressed = name;
      }
    }
    // Ends with the document.
    notePresses().catch(() => {});
  }

  return Object.freeze({
    keep,
    of: (page: BrowserPage) => forms.get(page),
    /** The forms that nobody has left, the newest first. */
    standing: () => [...forms].filter(isStanding).toReversed(),
    /** Lets go of a page's form, which is about to be filled in anew. Tells whether one stood there. */
    release(page: BrowserPage): boolean {
      const form = forms.get(page);
      return forms.delete(page) && !form?.isLeft;
    },
    /** What the person has done in such a form with the same, or with what is now changed. */
    ownDeed: (key: string, changed: string | false | undefined) =>
      ownDeeds.get(key) ?? (changed ? ownDeeds.get(changed) : undefined),

    /** The step that sends an approved invitation: what is pressed meanwhile is not the person's. */
    submitWith:
      (submit: RunPlanStep): RunPlanStep =>
      async (step, stage) => {
        submitting.add(stage.page);
        try {
          return await submit(step, stage);
        } finally {
          submitting.delete(stage.page);
        }
      },

    /** A waiting invitation with what the person has changed in its form: that is what their next message is about. */
    async takeUp(task: PendingTask): Promise<PendingTask> {
      const { aiTaskId } = task;
      if (!aiTaskId || retainedTask(task)?.action !== SEND_INVITE) return task;
      const [page, form] = [...forms].filter(isStanding).findLast(([, one]) => one.taskId === aiTaskId) ?? [];
      if (!page || !form) return task;
      const signal = AbortSignal.timeout(READ_MS);
      const known = [...new Set([...form.guests, ...form.filled.attendees])];
      const own = await operations()
        .run(page, () => readInviteForm(page, known), { signal })
        .catch(() => null);
      const now = own && withFormChanges(form.filled, form.filled, own, '');
      if (!now || isDeepStrictEqual(now, form.filled)) return task;
      form.filled = now;
      return taskOfInvitation(task, inputsOf(now));
    },
  });
}
