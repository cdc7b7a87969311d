import type { JsonRecord } from '../checks.ts';
import type { RecordedWorkflowFacts } from '../skills/browser-skill-facts.ts';
import type { ApprovableId } from '../turns/action-definitions.ts';
import type { ComputerUseBoundary } from './computer-action.ts';

export type BrowserPlanRisk = 'read_only' | 'navigation' | 'form_fill' | 'state_change';

/**
 * Browser work that is run, or resumed once the user has approved it: a fixed list of steps, or the one action at
 * which a task has paused.
 */
export type SandboxBrowserPlan = {
  readonly action?: ApprovableId;
  readonly goal: string;
  readonly page_url: string;
  readonly risk: BrowserPlanRisk;
  readonly requires_confirmation?: boolean;
  /** Its last, sending step is withheld. */
  readonly final_submit_blocked?: boolean;
  readonly mode?: 'discover' | 'fill_draft' | 'submit';
  readonly steps: readonly BrowserPlanStep[];
  /** Questions that the steps put to the page, one after the other. */
  readonly research_queries?: readonly string[];
  readonly requiredCapabilities?: readonly string[];

  /** Of what waits on a page: the token by which that page's end is told. */
  readonly mcpApproval?: string;
  /** Of a paused task, and until when its pause holds, in milliseconds since the epoch. */
  readonly engine?: 'playwright_mcp';
  readonly expiresAt?: number;

  /** Of a task that is done by mouse and keyboard. */
  readonly taskFacts?: JsonRecord;
  readonly sourceMaterial?: unknown;
  readonly recordedWorkflow?: RecordedWorkflowFacts;
  readonly verificationGoal?: string;
  readonly computerBoundary?: ComputerUseBoundary;
};

/** One step of a plan. Each operation has a few of the members after `purpose`. */
export type BrowserPlanStep = {
  readonly op: string;
  readonly effect?: string;
  readonly purpose?: string;
  readonly url?: string;
  readonly selector?: string;
  readonly label?: string;
  readonly placeholder?: string;
  readonly text?: string;
  readonly value?: string;
  readonly key?: string;
  readonly emails?: readonly string[];
  readonly milliseconds?: number;
  readonly field?: string;
  readonly resumeId?: string;
};
