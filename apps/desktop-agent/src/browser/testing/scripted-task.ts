/*
 * Drives the browser task runner in tests with scripted moves in place of the AI's decisions. Each
 * step call takes the next move and gives it a lookup for element references in that step's
 * snapshot. A call that is neither a step nor cache feedback is treated as a review and agreed to
 * by default. The recorded contexts and feedback go on growing over all runs of one opened tab.
 */
import type { JsonRecord } from '#shared/checks.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import { runBrowserAutomationTask } from '../task/run-browser-task.ts';
import type { BrowserDecisionContext, BrowserTaskOptions, Decide } from '../task/types.ts';
import { referenceOf, type TestTabs } from './open-test-tabs.ts';

type Ref = (text: string) => string;
/** What the AI does next. `ref` gives the reference of the first node of that name or text. */
export type Move = (ref: Ref, context: BrowserDecisionContext) => JsonRecord | Promise<JsonRecord>;
/**
 * Fields returned here override those of the default verdict; undefined leaves the verdict as it
 * is.
 */
export type Review = (
  context: BrowserDecisionContext,
) => JsonRecord | undefined | Promise<JsonRecord | undefined>;

export const act = (effect: string, tool: string, args: object) => ({
  status: 'action',
  effect,
  tool,
  arguments: JSON.stringify(args),
  message: 'Do it.',
});
export const click =
  (effect: string, name: string): Move =>
  (ref) =>
    act(effect, 'browser_click', { target: ref(name) });
export const type =
  (name: string, text: string): Move =>
  (ref) =>
    act('prepare', 'browser_type', { target: ref(name), text });
/**
 * Takes the serialised arguments from `act` and then overrides its status and message, so the
 * spread has to come first. The tool stays empty.
 */
export const doneWith = (args: object) => ({
  ...act('read', '', args),
  status: 'complete',
  message: 'Done.',
  evidence: 'Seen.',
});
export const done =
  (shownBy: string): Move =>
  (ref) =>
    doneWith({ evidence: [{ criterion: 'It shows.', target: ref(shownBy) }] });

/** A form whose sending `sent()` counts. */
export const FORM = `<input aria-label="Name"><input aria-label="Town"><p id="sent" data-count="0">Not sent</p>
  <button onclick="sent.dataset.count++; sent.textContent = 'Sent'">Send</button>`;

/** A tab in which the AI makes these moves, the last one again and again. The reviewer agrees unless `review` differs. */
export async function openScriptedTask(
  tabs: TestTabs,
  html: string,
  moves: readonly Move[],
  review?: Review,
) {
  const tab = await tabs.open(html);
  const steps: BrowserDecisionContext[] = [];
  const reviews: BrowserDecisionContext[] = [];
  const feedback: JsonRecord[] = [];
  const decide: Decide = async (kind, context) => {
    if (kind === 'cache_feedback') return void feedback.push(context.actionCacheFeedback);
    if (kind === 'step') {
      // `push` returns the new length, which serves as the step's number. With two moves, steps 1,
      // 2 and 3 take the indexes 0, 1 and 1. An empty list has no move to call, so the step
      // throws.
      const move = moves[Math.min(steps.push(context), moves.length) - 1]!;
      return move((text) => referenceOf(context.snapshot, text), context);
    }
    reviews.push(context);
    const { effect, status } = context.proposal!;
    return {
      allowed: true,
      effect,
      ready: effect === 'commit',
      completed: status === 'complete',
      ...(await review?.(context)),
    };
  };
  const run = (options: Partial<BrowserTaskOptions> = {}) =>
    runBrowserAutomationTask(tab.page, 'The goal', { decide, completionEvidenceVersion: 2, ...options });
  return Object.assign(tab, {
    steps,
    reviews,
    feedback,
    run,
    // Starts a new run that gets the paused run's plan as the approved one.
    approve: (paused: TaskExecution) => run({ approvedPlan: paused.sandboxPlan?.data }),
    sent: async () => Number(await tab.page.locator('#sent').getAttribute('data-count')),
  });
}
