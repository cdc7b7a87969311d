import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import type { BrowserProposal } from '#shared/ai/facts/browser-decision.ts';

import type {
  BrowserEffect,
  BrowserJournalEntry,
  BrowserToolName,
  EvidenceRequestItem,
} from '#shared/browser/task.ts';
import { mcpReadTools, referencesOf, type ToolArguments } from '#shared/browser/tool-arguments.ts';
import { codedError, errorCode, errorMessage } from '#shared/coded-error.ts';
import type { BrowserActionTraceEntry } from '#shared/tasks/browser-action-trace.ts';
import { runExternalOperation } from '../../execution/external-operation.ts';
import { externalOperationKey } from '../../execution/operation-key.ts';
import { raceRequestCancellation, throwIfRequestCancelled } from '../../execution/request-cancellation.ts';
import { currentExecution } from '../../execution/scope.ts';
import { type CanvasInput, executeCanvasInput } from '../canvas/canvas-input.ts';
import { browserActionError } from '../evidence/action-error.ts';
import { runBrowserCalculation } from '../evidence/calculation.ts';
import { collectBrowserCompletionEvidence } from '../evidence/completion-evidence.ts';
import { createPageTraffic } from '../evidence/page-traffic.ts';
import { readBrowserContext } from '../safety/bounded-read.ts';
import { findNode, focusedReference, isFieldRole, referencesAround } from '../session/snapshot-text.ts';
import { holdsText, lastingTarget } from '../targets/field-state.ts';
import { ELEMENT_TIMEOUT_MS, findElement, releaseHandles } from '../targets/handles.ts';
import { isInPersonsField, takeKeys } from '../targets/own-place.in-page.ts';
import { saysBasket } from './baskets.ts';
import { commitmentSubject, fieldsSentWith, filledFields, openedOn, usedControl } from './commitment.ts';
import { isPartOfField, isSwitch, pressedOpener } from './forms.in-page.ts';
import { leadsOn, noteAnswered, noteLeft, saysNext } from './next-page.ts';
import { assertUnprotected } from './observe.ts';
import { giveUpReplaced, hasWrittenSince, keepingPlace, takeWorkTo } from './own-words.ts';
import { holdPage, reloadUnasked } from './page-hold.ts';
import type { Watch } from './reading-barrier.ts';
import type { HeldRequest } from './request-content.ts';
import { actionsUsed, type BrowserRun, type Observation, type TaskRecord } from './run-state.ts';
import type { CanvasAttempt } from './types.ts';
import { forgetUnsentPress, noteSentBeside } from './unsent-presses.ts';

/** The arguments of the page's tools and of the task's own ones, once they have passed their tool's contract. */
export type ActionArguments = ToolArguments &
  Partial<CanvasInput> & { readonly evidence?: readonly EvidenceRequestItem[]; readonly submit?: boolean };

/** What a press has tried to send, and how that goes once the person has approved it. */
export interface HeldSending {
  /** Missing where the press is made once more, on the page that was loaded anew. */
  readonly requests?: readonly HeldRequest[];
  /** The page before the press. */
  readonly seen?: Observation;
  /** The arguments of the step there, where the page has made the control anew since. */
  readonly seenArgs?: ActionArguments;
  /** The page has emptied its fields with it, so it can't be done again: what was held is sent by itself. */
  readonly isSpent?: boolean;
  /** What was held can go as it is, so the press isn't made again. */
  readonly isPressed?: boolean;
  /** The page was loaded anew since. The control is the same one there, if it shows it. */
  readonly anew?: { readonly control?: string };
  /** False where loading the page anew would lose words that the task has not typed, also some that are hidden by now. */
  readonly mayLoad?: boolean;
}

/** A proposal that has been validated, with the line that shows it to the user. */
export interface Step {
  readonly proposal: BrowserProposal;
  readonly args: ActionArguments;
  readonly diagnostic: BrowserActionTraceEntry;
  /** Of a press that has tried to send something, which was held until the person approves it. */
  readonly held?: HeldSending;
  /** It was planned on the way to something else, as the next page of a form is. */
  readonly isOnTheWay?: boolean;
  /** It only fills something in, but the reviewer says that this sends it. */
  readonly maySend?: boolean;
}

interface Action extends Step {
  readonly effect: BrowserEffect;
  readonly entry: BrowserJournalEntry;
}

/** `renew` tells the time limit that the action moves. Gives what the planner is told of it. */
type Dispatch = (run: BrowserRun, action: Action, signal: AbortSignal, renew: () => void) => Promise<string>;

const SHOWN_EFFECTS = { read: 'read', navigate: 'navigate', prepare: 'input', commit: 'submit' };
const LONGEST_RESULT = 20_000;
const NEW_PAGE_TIMEOUT_MS = 10_000;
const FORGIVEN_CALCULATIONS = 2;

const NOT_SENT = 'BROWSER_REQUEST_NOT_SENT';
export const wasNotSent = (error: unknown): boolean => errorCode(error) === NOT_SENT;
export const wasNotDispatched = (error: unknown): boolean =>
  errorCode(error) === 'BROWSER_CLICK_NOT_DISPATCHED';

/** Runs one reviewed action, once, and writes down what came of it. When it throws, the run knows what that means. */
export async function execute(run: BrowserRun, step: Step, effect: BrowserEffect): Promise<void> {
  await raceRequestCancellation(run.signal, run.hold.lease.refresh);
  run.stage = 'execute';
  throwIfRequestCancelled(run.signal);

  run.hold.taken.check();
  // The tool says more than the reviewer's word: who reads may open a page for it.
  const opensAddress = effect === 'navigate' || step.proposal.tool === 'browser_navigate';
  run.hold.taken.noteInput({ opensAddress });

  const action = begin(run, step, effect);
  const { entry, diagnostic } = action;
  const { tool } = step.proposal;
  const { page } = run;
  const { held } = step;
  const watch = held?.requests ? 'press' : await watchFor(run, step, effect);
  if (effect === 'commit' || (effect === 'prepare' && watch !== 'fill' && !fillsIn(run, step)))
    await currentExecution()?.beginDeed(commitmentSubject(step, run.observation), step.proposal.message);
  const { barrier } = run.hold;
  const { text, fields = [] } = step.args;
  const typed = [text, ...fields.map(({ value }) => value)];
  if (held?.requests) await barrier.letGo(held.requests);
  else if (isPress(watch)) {
    await barrier.arm(watch, typed, textsIn(run.observation));
    run.lastInput = {
      step,
      seen: run.observation,
      entry,
      control: await findControl(run, step),
      changeBefore: run.task.lastChange,
      openedOn: openedOn(step, run.observation, run.lastInput),
    };
  } else if (watch === 'open') await barrier.open();
  else if (watch === 'fill') await barrier.fill(onlyPrepares(step), typed);
  const opened: Page[] = [];
  const onPopup = (popup: Page) => void opened.push(popup);
  const startedAt = Date.now();
  const focused = tool === 'browser_press_key' && focusedReference(run.observation.snapshot);
  const targets = (focused ? [focused] : referencesOf(step.args)).map((target) =>
    lastingTarget(run.observation.fieldState, fieldAround(run.observation, target)),
  );
  const ownInput = { from: startedAt, to: Number.POSITIVE_INFINITY, targets };
  // Who only looks or waits writes nothing, but the person may meanwhile.
  if (!mcpReadTools.has(tool)) run.work.ownInputs.push(ownInput);
  giveUpReplaced(run, { tool, args: step.args });
  page.on('popup', onPopup);
  const traffic = createPageTraffic();
  traffic.follow(page);
  try {
    if (!(held?.isSpent || held?.isPressed)) {
      const work = () => dispatch(run, action);
      const sending = mcpReadTools.has(tool)
        ? work()
        : keepingPlace(page, work, { isAsking: () => run.hold.session.dialogOpen });
      run.lastToolResult = await sending.catch((error) => {
        // The address of a file opens no page.
        if (tool === 'browser_navigate' && traffic.downloads.length > 0) return '';
        throw error;
      });
    }
    if (TYPING_TOOLS.has(tool)) for (const target of targets) run.ownTexts.add(target);
    if (!mcpReadTools.has(tool)) noteAnswered(run, targets, watch === 'fill');
    if (held?.requests) await sendHeld(run, held);
    entry.ok = true;
    if (held?.requests) forgetUnsentPress(page, held.requests);
    if (effect === 'commit') noteSentBeside(page);
    noteChange(run, step, effect, watch);
    if (effect === 'read' && (tool === 'browser_snapshot' || tool === 'browser_find')) {
      remember(run, action, { inspectionTool: tool, inspectionResult: run.lastToolResult });
    }
    // The page is observed after every action. Who asks for a snapshot wants to see more than that.
    if (tool === 'browser_snapshot') run.wantsViewport = true;
    diagnostic.status = 'executed';
    throwIfRequestCancelled(run.signal);
    const opener = tool === 'browser_click' ? await findOpener(run, isPress(watch)) : null;
    const leadsAway = effect === 'navigate' || opener === 'form';
    if (leadsAway && opener) await awaitOpenedPage(page, opened);
    if (leadsAway) await followInto(run, opened);
  } catch (error) {
    // Then all that was written meanwhile is the person's.
    if (wasNotDispatched(error)) ownInput.from = Number.POSITIVE_INFINITY;
    noteFailure(run, action, error);
    if (!forgiveCalculation(run, action, error)) throw error;
  } finally {
    ownInput.to = Date.now();
    run.hold.taken.noteInput();
    entry.durationMs = diagnostic.durationMs = Date.now() - startedAt;
    run.progress.report();
    page.off('popup', onPopup);
    traffic.stop();
    if (traffic.downloads.length > 0) entry.downloads = traffic.downloads;
  }
}

/** Whether something is pressed, of which nobody knows what it sends. */
const isPress = (watch: Watch | 'fill' | 'open' | null): watch is Watch =>
  watch !== null && watch !== 'fill' && watch !== 'open';

async function findControl({ page, observation }: BrowserRun, { args }: Step) {
  const reference = usedControl(args, observation.snapshot);
  return reference ? findElement(page, reference).catch(() => null) : null;
}

/** Waits while a question of the page stands before the person, who may take long over it. Tells whether one did. */
export async function awaitAnswer({ hold: { session }, progress, signal }: BrowserRun): Promise<boolean> {
  if (!session.dialogState || session.dialogState.type === 'alert') return false;
  progress.report('waiting');
  while (session.dialogOpen) await raceRequestCancellation(signal, () => sleep(200));
  return true;
}

/** Sends the held requests of a step. Nobody may read that it was sent when nothing has left. */
async function sendHeld(run: BrowserRun, { mayLoad = true }: HeldSending): Promise<void> {
  const { hold, page, observation } = run;
  const hasAsked = await awaitAnswer(run);
  // Who has said no to the page wants nothing sent for it either.
  const sender = await hold.barrier.awaitSent({ onlyByPage: hasAsked });
  if (!sender) throw codedError(NOT_SENT, 'The page no longer sends what you approved, so nothing was sent.');
  const isWrittenOn = observation.fieldState.some(({ changedByPerson }) => changedByPerson);
  if (sender === 'page' || !mayLoad || isWrittenOn || (await hasWrittenSince(page, observation.at))) return;
  // It believes that this has failed.
  await reloadUnasked(page, { waitUntil: 'load', timeout: NEW_PAGE_TIMEOUT_MS });
}

const textsIn = ({ fieldState }: Observation) => fieldState.filter(holdsText).map(({ value }) => value);

/**
 * How the page's requests are watched during a step. Nothing is sent by a press until the person has agreed,
 * and nothing at all by a task that only reads: what the planner and the reviewer take a press for doesn't
 * count. Null for what leaves the page as it is.
 */
async function watchFor(
  run: BrowserRun,
  step: Step,
  effect: BrowserEffect,
): Promise<Watch | 'fill' | 'open' | null> {
  const { proposal, args, maySend } = step;
  const { tool } = proposal;
  if (mcpReadTools.has(tool)) return null;
  if (run.readOnly) return 'reading';
  if (effect === 'commit') return 'open';
  if (maySend) return 'press';
  // What an answer to the page's question sends belongs to the press before it.
  if (run.hold.session.dialogOpen || tool === 'browser_navigate') return null;
  if (tool === 'browser_press_key')
    return ['Enter', 'Space', ' '].includes(args.key ?? '') ? 'press' : 'fill';
  if (tool === 'browser_type') {
    // A chat's editor may send at a new line. A plain text area only holds it.
    const field = run.observation.fieldState.find(({ target }) => target === args.target);
    return args.text?.includes('\n') && field?.control !== 'textarea' ? 'press' : 'fill';
  }
  // Dropped on a list or a bin it is sent or deleted there.
  if (tool === 'browser_drag') return 'press';
  if (tool !== 'browser_click') {
    const targets = (args.fields ?? []).map(({ target }) => target);
    const switches = await Promise.all(targets.map((target) => isControl(run, target, isSwitch)));
    return switches.includes(true) ? 'press' : 'fill';
  }
  const fields = filledFields(step, run.observation);
  const left = { ownFields: fieldsSentWith(step, run.observation), fields, saysNext: saysNext(run, args) };
  // The last page may no longer show it.
  if (leadsOn(run, args)) {
    // What was left by going back is left once more.
    noteLeft(run, { ...left, isSent: left.saysNext });
    return 'open';
  }
  const isField = await isControl(run, args.target, isPartOfField);
  // Many forms show their next part without a new page, and send all at the end. Who opens a tab is told that it only reads.
  const opensTab = findNode(run.observation.snapshot, args.target)?.role === 'tab';
  if (!isField && !fillsIn(run, step) && (effect === 'prepare' || opensTab))
    noteLeft(run, { ...left, isSent: false });
  if (isField && !(await isControl(run, args.target, isSwitch))) return 'fill';
  return saysBasket(args.text ?? findNode(run.observation.snapshot, args.target)?.text ?? '')
    ? 'basket'
    : 'press';
}

/** The field that a part lies in, or the part: who writes in a paragraph of an editor writes in that editor. */
function fieldAround({ snapshot, fieldState }: Observation, target: string): string {
  const fields = new Set(fieldState.map((field) => field.target));
  return [target, ...referencesAround(snapshot, target)].find((one) => fields.has(one)) ?? target;
}

async function isControl(
  { page }: BrowserRun,
  target = '',
  test: (element: Element) => boolean,
): Promise<boolean> {
  const element = await findElement(page, target);
  const answer = await readBrowserContext(() => element?.evaluate(test as () => boolean), {
    timeoutMs: ELEMENT_TIMEOUT_MS,
  }).catch(() => false);
  await releaseHandles([element]);
  return answer === true;
}

/**
 * Whether a step only fills something in. What is typed, ticked or chosen stays on the page: whatever that
 * would send is held. A task that wasn't planned as a change may do it too, as "Fill this in, but don't send
 * it" is easily taken for no change.
 */
export function fillsIn({ observation }: BrowserRun, step: Step): boolean {
  const { proposal, args } = step;
  const { role = '' } = findNode(observation.snapshot, args.target) ?? {};
  const ticks = proposal.tool === 'browser_click' && (role === 'option' || isFieldRole(role));
  return ticks || onlyPrepares(step);
}

/**
 * Notes what a step has changed and not sent. A press that only looks or leads on has sent nothing, but what
 * it has searched for is no longer left to be sent.
 */
function noteChange(run: BrowserRun, step: Step, effect: BrowserEffect, watch: unknown): void {
  const { tool } = step.proposal;
  const { task, observation: seen } = run;
  const { target = focusedReference(seen.snapshot) ?? '' } = step.args;
  const changes = effect === 'prepare' || effect === 'commit';
  // Editors that save by themselves send what is typed, too.
  if (step.held?.requests) task.lastChange = 'press';
  else if (fillsIn(run, step) || (tool === 'browser_click' && watch === 'fill')) {
    const targets = referencesOf(step.args);
    if (changes && tool !== 'browser_hover') task.lastChange = { document: seen.document, targets };
  } else if (/^browser_(?:click|drag)$/.test(tool) || (tool === 'browser_press_key' && watch !== 'fill')) {
    if (changes) task.lastChange = 'press';
    else if (isFilledForm(task.lastChange, seen, target)) task.lastChange = null;
  }
}

/** Whether what was filled in last stands in the same form as an element of the page. */
export function isFilledForm(
  change: TaskRecord['lastChange'],
  { document, forms }: Pick<Observation, 'document' | 'forms'>,
  target: string,
): boolean {
  if (!change || change === 'press' || change.document !== document) return false;
  return forms.some(
    ({ references }) =>
      references.includes(target) && change.targets.some((filled) => references.includes(filled)),
  );
}

/** Whether a step only prepares something. It may have happened in part, and shows on the page. */
export const onlyPrepares = ({ proposal: { tool }, args }: Step) => PREPARING_TOOLS.has(tool) && !args.submit;

export const TYPING_TOOLS: ReadonlySet<string> = new Set<BrowserToolName>([
  'browser_type',
  'browser_fill_form',
  'browser_set_fields',
]);
const CHOOSING_TOOLS: readonly BrowserToolName[] = ['browser_hover', 'browser_select_option'];
export const PREPARING_TOOLS: ReadonlySet<string> = new Set([...TYPING_TOOLS, ...CHOOSING_TOOLS]);

function begin(run: BrowserRun, step: Step, effect: BrowserEffect): Action {
  const { tool, message } = step.proposal;
  const changes = effect === 'prepare' || effect === 'commit';
  const entry: BrowserJournalEntry = {
    op: tool,
    effect: SHOWN_EFFECTS[effect],
    actionEffect: effect,
    purpose: message,
    ok: false,
    attempted: tool !== 'browser_collect_result',
    ...(changes && { applicationStatus: 'unverified' }),
  };
  const action = { ...step, effect, entry };
  run.task.journal.push(entry);
  step.diagnostic.status = 'executing';
  run.progress.report(tool === 'browser_calculate' ? 'calculate' : 'execute');
  // Before it is sent: a commitment whose fate is unknown must never be tried again.
  if (effect === 'commit')
    Object.assign(run, { committed: true, seenBeforeCommit: run.observation.snapshot });
  if (!changes) remember(run, action);
  return action;
}

function remember({ history, observation, page }: BrowserRun, { args }: Action, inspection = {}): void {
  const { id: observationId, snapshot, fieldState } = observation;
  history.record({
    observationId,
    url: page.url(),
    snapshot,
    target: args.target,
    fieldState,
    ...inspection,
  });
}

function dispatch(run: BrowserRun, action: Action): Promise<string> {
  const { tool } = action.proposal;
  if (tool === 'browser_collect_result') return collectResult(run, action);
  const send = OWN_TOOLS.get(tool) ?? callPageTool;
  return runExternalOperation(
    {
      effect: action.effect === 'commit' ? 'write' : 'read',
      stage: 'browser_action',
      key: externalOperationKey([run.page.url(), tool, action.args]),
      signal: run.signal,
      confirmedRejection: wasNotDispatched,
    },
    (signal, renew) => send(run, action, signal, renew),
  );
}

const callPageTool: Dispatch = async (run, { proposal, args, effect }, signal) => {
  const { hold, observation } = run;
  if (proposal.tool === 'browser_press_key' && !hold.session.dialogOpen) await takeCaret(run);
  const options = { allowObscuredLinkNavigation: effect === 'navigate', seenAt: observation.at };
  const reply = await hold.session.call(proposal.tool, args, signal, options);
  return (reply.split('### Snapshot', 1)[0] ?? '').slice(0, LONGEST_RESULT);
};

/** Brings the caret to where the planner has seen it: the person may be writing elsewhere, and a key would go there. */
async function takeCaret({ page, observation }: BrowserRun) {
  const reference = focusedReference(observation.snapshot);
  const element = (reference && (await findElement(page, reference))) || (await page.$('body'));
  await element?.evaluate(takeKeys);
  if (reference) await element?.focus();
  else await page.evaluate(isInPersonsField, true);
  await releaseHandles([element]);
}

async function collectResult(run: BrowserRun, { args }: Action): Promise<string> {
  const { evidence } = await collectBrowserCompletionEvidence(run.page, args.evidence ?? [], {
    observationId: run.observation.id,
    assertUnprotected: () => assertUnprotected(run),
    signal: run.signal,
    domFirst: true,
  });
  return JSON.stringify(run.results.add({ url: run.page.url(), evidence }));
}

const calculate: Dispatch = async (run, { args }, signal) => {
  const result = await runBrowserCalculation(args, signal);
  run.calculation = { result, sourceState: run.observation.surfaces.map(({ id, hash }) => ({ id, hash })) };
  return result;
};

const enterOnCanvas: Dispatch = (run, { args, effect, diagnostic }, signal, renew) => {
  const { surface = '', entries = [] } = args;
  const { id: sourceObservationId, surfaces } = run.observation;
  const attempt = { sourceObservationId, surface, entries, actionEffect: effect, dispatchedCount: 0 };
  const noted: CanvasAttempt = { ...attempt, applicationStatus: 'unverified' };
  run.canvasAttempt = noted;
  run.calculation &&= { ...run.calculation, entriesConsumed: true };
  run.progress.report('fill', { completed: 0, total: entries.length });
  return executeCanvasInput(run.page, run.hold.session, args, surfaces, signal, (completed, total) => {
    renew();
    noted.dispatchedCount = completed;
    diagnostic.targets = `${surface} · ${completed}/${total} inputs executed`;
    run.progress.report('fill', { completed, total });
  });
};

const setFields: Dispatch = async (run, { entry }, cancellation, renew) => {
  if (!run.fieldPlan) throw new Error('The field plan is no longer bound to the page.');
  entry.inputCount = 0;
  const result = await run.fieldPlan.execute({
    assertSafe: () => assertUnprotected(run),
    maxInputs: Math.max(0, run.budget.limit - actionsUsed(run)),
    cancellation,
    onInput(inputs) {
      renew();
      entry.inputCount = inputs;
    },
  });
  entry.inputCount = result.inputs;
  entry.attempted = result.inputs > 0;
  entry.applicationStatus = result.complete ? 'verified' : 'unverified';
  return JSON.stringify(result);
};

const OWN_TOOLS = new Map([
  ['browser_calculate', calculate],
  ['browser_canvas_input', enterOnCanvas],
  ['browser_set_fields', setFields],
]);

/** What opens a page of its own, when that was clicked. */
async function findOpener({ page, hold }: BrowserRun, isHeld: boolean) {
  if (hold.session.dialogOpen) return null;
  const patience = { timeoutMs: NEW_PAGE_TIMEOUT_MS };
  const opener = await readBrowserContext(() => page.evaluate(pressedOpener).catch(() => null), patience);
  // Where requests are held, forms send into their own page.
  return opener === 'form' && isHeld ? null : opener;
}

/**
 * Waits for a page that a click has opened. It is told of only once it has begun to load, which may be long
 * after the click.
 */
async function awaitOpenedPage(page: Page, opened: readonly Page[]): Promise<void> {
  if (opened.length > 0) return;
  const popup = page.waitForEvent('popup', { timeout: NEW_PAGE_TIMEOUT_MS }).catch(() => null);
  await readBrowserContext(() => popup, { timeoutMs: NEW_PAGE_TIMEOUT_MS });
}

/** Moves the task into the page that its navigation has opened. Among several it does not choose. */
async function followInto(run: BrowserRun, [page, ...others]: readonly Page[]): Promise<void> {
  if (!page) return;
  if (others.length > 0) throw new Error('Multiple new pages require user selection.');
  await run.hold.release();
  run.page = page;
  takeWorkTo(page, run.work);
  run.hold = await holdPage(page);
  const waiting = { timeout: NEW_PAGE_TIMEOUT_MS, waitUntil: 'domcontentloaded' } as const;
  // The host may show a new tab blank before it sends it on its way.
  await raceRequestCancellation(run.signal, () =>
    page.waitForURL(({ protocol }) => protocol !== 'about:', waiting),
  );
  await run.options.onPage?.(page);
}

function noteFailure(
  run: BrowserRun,
  { proposal: { tool }, entry, diagnostic, effect }: Action,
  error: unknown,
): void {
  if (wasNotDispatched(error) || wasNotSent(error)) {
    if (effect === 'commit') run.committed = false;
    entry.attempted = false;
    entry.applicationStatus &&= 'not_applied';
  } else if (tool === 'browser_click' || tool === 'browser_drag') run.uncertainInput = true;
  entry.error = diagnostic.error = browserActionError(error);
  diagnostic.status = 'failed';
}

/**
 * Whether the task goes on after a failed calculation. That does nothing to the page, so the planner may mend
 * its program.
 */
function forgiveCalculation(run: BrowserRun, { proposal }: Action, error: unknown): boolean {
  if (proposal.tool !== 'browser_calculate' || run.signal?.aborted) return false;
  if (++run.calculationFailures > FORGIVEN_CALCULATIONS) return false;
  run.calculation = null;
  const told = {
    calculationFailed: true,
    error: errorMessage(error).slice(0, 300),
    browserActionsExecuted: false,
  };
  run.lastToolResult = JSON.stringify(told);
  return true;
}
