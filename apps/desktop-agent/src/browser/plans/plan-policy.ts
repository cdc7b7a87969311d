// The vocabulary of browser plans: short, fixed lists of steps from the planner, a recipe or the runtime itself.
import type { Page } from 'playwright-core';

import type { BrowserPlanRisk, BrowserPlanStep, SandboxBrowserPlan } from '#shared/browser/plan.ts';
import { isOneOf } from '#shared/checks.ts';

export const MAX_BROWSER_PLAN_STEPS = 8;

export const BROWSER_STEP_EFFECTS = [
  'navigate',
  'open_form',
  'input',
  'read',
  'submit',
  'dismiss',
  'wait',
] as const;

/** The operations that a plan from outside the runtime may use. */
export const REMOTE_BROWSER_PLAN_ACTIONS = [
  'goto',
  'click_text',
  'fill_label',
  'fill_placeholder',
  'fill_candidate_field',
  'upload_saved_resume',
  'press',
  'wait',
  'extract_text',
  'bring_ui_to_front',
] as const;

export const RUNTIME_BROWSER_PLAN_ACTIONS = [
  ...REMOTE_BROWSER_PLAN_ACTIONS,
  'calendar_add_guest',
  'calendar_add_guests',
  'calendar_submit_invite',
  'google_doc_edit',
  'google_doc_insert_image',
] as const;

export type BrowserStepEffect = (typeof BROWSER_STEP_EFFECTS)[number];
export type RemoteBrowserPlanAction = (typeof REMOTE_BROWSER_PLAN_ACTIONS)[number];
export type BrowserPlanAction = (typeof RUNTIME_BROWSER_PLAN_ACTIONS)[number];

/** What an operation does in every plan. What a click or a key does depends on the plan's risk. */
const FIXED_EFFECTS = new Map<string, BrowserStepEffect>([
  ['goto', 'navigate'],
  ['bring_ui_to_front', 'navigate'],
  ['fill_label', 'input'],
  ['fill_placeholder', 'input'],
  ['fill_candidate_field', 'input'],
  ['upload_saved_resume', 'input'],
  ['calendar_add_guest', 'input'],
  ['calendar_add_guests', 'input'],
  ['wait', 'wait'],
  ['extract_text', 'read'],
  ['calendar_submit_invite', 'submit'],
  ['google_doc_edit', 'submit'],
  ['google_doc_insert_image', 'submit'],
] satisfies [BrowserPlanAction, BrowserStepEffect][]);

/** The effect that a step declares, else that of its operation. */
export function browserStepEffect(
  { op, effect }: Pick<BrowserPlanStep, 'op' | 'effect'>,
  risk: BrowserPlanRisk = 'navigation',
): BrowserStepEffect {
  if (isOneOf(effect, BROWSER_STEP_EFFECTS)) return effect;
  return FIXED_EFFECTS.get(op) ?? (risk === 'state_change' ? 'submit' : 'navigate');
}

/** The plan as a preparation: it ends before its first step that submits. */
export function browserPreparationPlan(plan: SandboxBrowserPlan): SandboxBrowserPlan {
  const submit = plan.steps.findIndex((step) => browserStepEffect(step, plan.risk) === 'submit');
  return {
    ...plan,
    risk: 'form_fill',
    mode: 'fill_draft',
    requires_confirmation: false,
    final_submit_blocked: true,
    steps: plan.steps.slice(0, submit < 0 ? undefined : submit),
  };
}

/** What is known of a browser task when the way to carry it out is chosen. */
export interface BrowserTaskParams {
  readonly action?: string;
  readonly sandbox_goal?: string;
  readonly enforcedRisk?: 'read_only' | 'form_fill' | 'state_change' | null;
  readonly approvedSandboxPlan?: SandboxBrowserPlan | null;
  readonly approvedStateChange?: boolean;
  /** The task fills in an application and never sends it. */
  readonly applicationFill?: boolean;
  /** Either one ties the task to steps that a contract prescribes. */
  readonly preparation?: unknown;
  readonly contractKey?: string;
}

/** The parameters that a provided plan is run with. Nothing but the plan's declared risk sets the enforced one. */
export function providedBrowserPlanParams(
  command: string,
  plan: SandboxBrowserPlan,
  browserPage: Page | null = null,
) {
  return {
    action: plan.action || 'sandboxed_browser_steps',
    sandbox_goal: command,
    enforcedRisk: plan.risk === 'state_change' || plan.risk === 'read_only' ? plan.risk : null,
    approvedSandboxPlan: plan,
    approvedStateChange: false,
    pageUrl: plan.page_url,
    browserPage,
  } as const;
}
