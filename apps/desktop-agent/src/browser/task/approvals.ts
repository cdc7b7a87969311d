// A commitment never runs in the run that proposed it. That run pauses, and keeps all that is needed to run exactly
// the reviewed action on exactly the reviewed page: once, within ten minutes, and only while nothing has changed.
import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import type { Page } from 'playwright-core';

import { scheduleQuietly } from '#common/schedule.ts';
import type { SandboxBrowserPlan } from '#shared/browser/plan.ts';
import { secretsInText } from '#shared/secrets/typed-secrets.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import { throwIfRequestCancelled } from '../../execution/request-cancellation.ts';
import { type PageAfterRefusal, tellVoidApproval } from '../../turns/approvals/void-approvals.ts';
import { noteShownSecret } from '../../turns/redaction/noted-secrets.ts';
import { currentBrowserExecutionOwner } from '../execution-owner.ts';
import { holdsText } from '../targets/field-state.ts';
import { findElement, releaseHandles } from '../targets/handles.ts';
import { hasPrice, keepsDetails, popupAround } from './around-control.ts';
import {
  closedChoices,
  commitmentSubject,
  contentAround,
  filledFields,
  hasOwnForm,
  openedOn,
  reviewedContent,
  sendsAllTexts,
  usedControl,
} from './commitment.ts';
import { runRecord } from './endings.ts';
import type { Step } from './execute.ts';
import { awaitClosing } from './forms.in-page.ts';
import { filledBefore, forgetParts, hasChangedParts, notePartsOfPerson } from './next-page.ts';
import { hasWrittenSince } from './own-words.ts';
import type { PageHold } from './page-hold.ts';
import {
  BROWSER_STEPS,
  type BrowserRun,
  type CacheReceipt,
  type Observation,
  type TaskRecord,
} from './run-state.ts';
import { unsavedBeside } from './unsent-presses.ts';
import { sameBetween } from './what-changed.ts';

export interface BrowserApproval {
  readonly page: Page;
  readonly hold: PageHold;
  readonly goal: string;
  readonly action: string;
  readonly task: TaskRecord;
  readonly step: Step;
  readonly cache: CacheReceipt | null;
  /** The page as it was reviewed. */
  readonly url: string;
  readonly reviewed: Observation;
  readonly expires: number;
  /** Whether the page held words then that the task has not typed. */
  readonly hasOthersWords: boolean;
  /** The task that asks, and how it did. */
  readonly taskId: string | undefined;
  readonly request: TaskExecution;
  readonly stopWatching: () => void;
  /** The dialog or menu that has the control. Open again, it may be about another thing. */
  readonly popup: { isClosed: boolean };
}

type PausedPlan = Pick<SandboxBrowserPlan, 'mcpApproval'>;

export const APPROVAL_STALE = {
  reason: 'browser_approval_stale',
  expired:
    'The reviewed page changed or this approval expired. Prepare a fresh review; nothing was submitted.',
  changed: 'The reviewed page changed. Prepare a fresh review; nothing was submitted.',
} as const;

const LIFETIME_MS = 10 * 60_000;
/**
 * How long an approval outlives its time. Whoever shows it ends it in time, and tells what became of the
 * page.
 */
const GRACE_MS = 5000;

/** The approvals by their tokens. They are lost with the process. */
const approvals = new Map<string, BrowserApproval>();

/** Takes the page's hold over from the run, and gives the result that asks the user. */
export async function pauseForApproval(run: BrowserRun, step: Step): Promise<TaskExecution> {
  await notePartsOfPerson(run);
  return pause(run, step);
}

function pause(run: BrowserRun, step: Step): TaskExecution {
  throwIfRequestCancelled(run.signal);
  const { page, hold, goal, action, observation } = run;
  const token = randomUUID();
  const url = page.url();
  const expires = Date.now() + LIFETIME_MS;
  const end = () => void expire(token);
  const disarm = scheduleQuietly(() => void refuseApproval({ mcpApproval: token }), LIFETIME_MS + GRACE_MS);
  const onLoaded = () => void (page.url() !== url && end());
  page.on('close', end).on('domcontentloaded', onLoaded);
  step.diagnostic.status = 'awaiting_approval';
  // The result keeps the journal as it is now.
  const task = { ...run.task, journal: [...run.task.journal] };
  run.progress.report('approval');

  const { held } = step;
  const { message: label } = step.proposal;
  const seen = { ...(held?.seen ?? observation), url };
  const shown = held?.seen && held.seenArgs ? { ...step, args: held.seenArgs } : step;
  const { lastInput } = run;
  // A held step was the last input itself.
  const isLast = held?.seen && lastInput?.seen === held.seen;
  const thing = isLast ? lastInput.openedOn : held?.seen ? '' : openedOn(step, observation, lastInput);
  const fields = reviewedContent(shown, seen, thing);
  // The card tells a table of the page in one line, where no column calls them secrets any more.
  for (const secret of secretsInText(seen.snapshot)) {
    if (fields.some(({ value }) => value.includes(secret))) noteShownSecret(secret);
  }
  const unsaved = unsavedBeside(page, step, observation);
  const isNew = ({ label, value }: (typeof fields)[number]) =>
    !fields.some((field) => field.label === label && field.value === value);
  const risk = 'state_change';
  const plan: SandboxBrowserPlan = {
    engine: 'playwright_mcp',
    mcpApproval: token,
    expiresAt: expires,
    action,
    goal,
    page_url: url,
    risk,
    requires_confirmation: true,
    final_submit_blocked: false,
    steps: [],
  };
  const request: TaskExecution = {
    ...runRecord(run),
    ok: false,
    reason: 'permission_required',
    needsUserInput: true,
    message: `${label}\n\nReview the prepared change before approving. It has not been submitted.`,
    permission: { action: BROWSER_STEPS, risk, domain: new URL(url).hostname, scope: token, label },
    subject: commitmentSubject(shown, seen),
    approvalPreview: {
      kind: 'page_action',
      summary: label,
      fields: [
        ...fields,
        ...filledBefore(run, shown, seen).filter(isNew),
        ...(unsaved ? [{ label: 'Not saved yet', value: unsaved }] : []),
      ],
      ...(hasNoted(step) && { mayGoAlong: true }),
    },
    sandboxPlan: { ok: true, source: 'playwright_mcp', data: plan },
  };
  const popup = { isClosed: false };
  approvals.set(token, {
    popup,
    page,
    hold,
    goal,
    action,
    task,
    step,
    url,
    expires,
    cache: run.cache.pending,
    reviewed: observation,
    hasOthersWords: holdsOthersWords(run, held?.seen),
    taskId: currentBrowserExecutionOwner()?.taskId,
    request,
    stopWatching() {
      disarm();
      void hold.guardText(false);
      page.off('close', end).off('domcontentloaded', onLoaded);
    },
  });
  run.paused = true;
  void hold.barrier.pause(held?.requests, end);
  void hold.guardText(step.proposal.tool === 'browser_press_key');
  void endWithOwnPress(run, step, (isSame) => void expire(token, isSame));
  void noteClosing(run, step, popup);
  return request;
}

/** Whether the page holds words that the task has not typed, also those that it no longer shows since a press. */
export function holdsOthersWords(
  { observation, ownTexts }: BrowserRun,
  seen: Observation = observation,
): boolean {
  return [...observation.fieldState, ...seen.fieldState].some((field) => {
    const { target, firstTarget = target } = field;
    return field.changedByPerson || (holdsText(field) && field.value && !ownTexts.has(firstTarget));
  });
}

/** Whether the page's scripts may send what was held with whatever is saved next. */
const hasNoted = ({ held }: Step) => !held?.anew && held?.requests?.some(({ headers }) => headers) === true;

/**
 * Ends the step when the person has done it on the page themselves. They must not have it done a second time
 * by approving it.
 */
async function endWithOwnPress(
  { page, hold, observation }: BrowserRun,
  { args, held }: Step,
  end: (isSame: boolean) => void,
) {
  const target = held?.anew ? held.anew.control : usedControl(args, observation.snapshot);
  const control = target && (await findElement(page, target));
  if (control) await hold.barrier.followPresses(control, end, args.startTarget !== undefined);
}

async function noteClosing(
  { page, observation: { snapshot } }: BrowserRun,
  { args: { target = '' } }: Step,
  popup: BrowserApproval['popup'],
): Promise<void> {
  const control = popupAround(snapshot, target) && (await findElement(page, target).catch(() => null));
  if (!control) return;
  const isClosed = await control.evaluate(awaitClosing, LIFETIME_MS).catch(() => false);
  popup.isClosed = isClosed;
  await releaseHandles([control]);
}

/** Whether the page still says what the card has shown. What had changed already before that was no part of a choice. */
export function isAsShown({ step, reviewed, popup }: BrowserApproval, next: Step, now: Observation): boolean {
  const { isSpent, isPressed } = step.held ?? {};
  if (isSpent) return true;
  if (popup.isClosed && !isPressed) return false;
  if (!isPressed && !isDeepStrictEqual(closedChoices(step, reviewed), closedChoices(next, now))) return false;
  if (!reviewed.earlier) return true;
  const isSame = sameBetween(reviewed, now, reviewed.earlier);
  const hasFields = filledFields(step, reviewed).length > 0;
  const [before, shown, is] = [
    contentAround(step, reviewed.earlier, hasFields),
    contentAround(step, reviewed, hasFields),
    contentAround(next, now, hasFields),
  ];
  const isBesideForm = hasFields && hasOwnForm(step, reviewed);
  // A page that waits says so, or that it has waited for too long.
  return shown.every((text, index) =>
    isPressed || (isBesideForm && index === 0)
      ? keepsDetails(text, before[0], is[0], isSame)
      : text !== before[index] ||
        isSame(text, is[index]!) ||
        (hasFields && index === 0 && isLengthened(text, is[0], isSame)),
  );
}

/** Whether only more stands there, as where somebody has written in a chat meanwhile. A price is never just that. */
function isLengthened(shown: string, now: string, isSame: (one: string, other: string) => boolean): boolean {
  const lines = now.split('\n');
  return (
    !hasPrice(now) && shown.split('\n').every((line) => !line || lines.some((other) => isSame(line, other)))
  );
}

/** Uses an approval up, without any wait, so that of two grants only one gets it. Its hold is then the taker's. */
export function takeApproval({ mcpApproval = '' }: PausedPlan): BrowserApproval | null {
  const approval = approvals.get(mcpApproval);
  approvals.delete(mcpApproval);
  approval?.stopWatching();
  return approval ?? null;
}

/** What the same task still asks on the page. Who only says yes to it has begun nothing new. */
export function standingRequest(page: Page): TaskExecution | null {
  pruneApprovals();
  const taskId = currentBrowserExecutionOwner()?.taskId;
  const isMeant = (approval: BrowserApproval) => approval.page === page && approval.taskId === taskId;
  return (taskId && [...approvals.values()].find(isMeant)?.request) || null;
}

/** Whose step waits on a page for the person: the same task's, or another's. Null where none does. */
export function awaitedOn(page: Page): 'same_task' | 'other_task' | null {
  pruneApprovals();
  const approval = [...approvals.values()].find((each) => each.page === page);
  if (!approval) return null;
  return approval.taskId === currentBrowserExecutionOwner()?.taskId ? 'same_task' : 'other_task';
}

/** The page on which a paused task can go on. */
export function browserApprovalPage({ mcpApproval = '' }: PausedPlan): Page | null {
  pruneApprovals();
  return approvals.get(mcpApproval)?.page ?? null;
}

/** Forgets approvals whose time is over. A timer is late after the computer has slept. */
export function pruneApprovals(): void {
  void expireWhere(({ expires, page }) => expires <= Date.now() || page.isClosed());
}

/** Withdraws the approvals for a page. What was reviewed there no longer holds once other work begins. */
export function revokeApprovals(page: Page): Promise<unknown> {
  return expireWhere((approval) => approval.page === page);
}

/** Has the page forget what was held, unless loading it anew would take away what the person has written there. */
export async function refuseApproval(plan: PausedPlan): Promise<PageAfterRefusal | null> {
  const approval = takeApproval(plan);
  if (!approval) return null;
  const { page, hold, step, reviewed } = approval;
  forgetParts(page);
  const unsaved = unsavedBeside(page, step, reviewed);
  let after: PageAfterRefusal = step.held?.anew ? 'loaded_anew' : unsaved ? { unsaved } : 'unchanged';
  if (hasNoted(step)) {
    const mayLoad = !(await mayHoldOthersWords(approval));
    after = mayLoad && (await hold.undoPress()) ? 'loaded_anew' : 'has_noted';
  }
  if ((await takeBackText(approval)) && after === 'unchanged') after = 'taken_back';
  await hold.release().catch(() => {});
  return after;
}

/** Has what stood in a cell back there, or in a title whose new text a key was to send. */
const takeBackText = ({ hold, step }: BrowserApproval) =>
  hold.takeBackText(step.proposal.tool === 'browser_press_key' ? 'title' : 'cell');

/** Whether the page held words then that the task has not typed, or somebody has written there since. */
const mayHoldOthersWords = async ({ page, hasOthersWords, expires }: BrowserApproval) =>
  hasOthersWords || (await hasWrittenSince(page, expires - LIFETIME_MS));

/**
 * Whether a press would send earlier parts of its form otherwise than the card has shown them. What was held goes as it
 * was.
 */
export const sendsChangedParts = async (run: BrowserRun, { step, expires }: BrowserApproval) =>
  !(step.held?.isSpent || step.held?.isPressed) && (await hasChangedParts(run, expires - LIFETIME_MS));

/** Whether the page may hold words of the person that an approved step does not send. */
export const leavesOthersWords = async (approval: BrowserApproval, step: Step, now: Observation) =>
  !sendsAllTexts(step, now) && (await mayHoldOthersWords(approval));

function expireWhere(isOver: (approval: BrowserApproval) => boolean): Promise<unknown> {
  return Promise.all(
    [...approvals].filter(([, approval]) => isOver(approval)).map(([token]) => expire(token)),
  );
}

async function expire(mcpApproval: string, isPressed = false): Promise<void> {
  const approval = takeApproval({ mcpApproval });
  if (!approval) return;
  tellVoidApproval(mcpApproval, isPressed ? 'pressed' : null);
  // The next task would have the page save it, by going on to something else there.
  if (!isPressed) await takeBackText(approval);
  await approval.hold.release().catch(() => {});
}
