import type { WorkflowCatalogEntry } from '#shared/catalog/workflow-catalog.ts';
import type { SkillManifest } from '#shared/skills/skill-manifest.ts';
import type { SkillInputs } from '#shared/skills/skill-values.ts';
import type { Reason } from '#shared/turns/reasons.ts';
import type { SubmissionReply, WorkflowRun, WorkflowStep } from '#shared/workflows/contract.ts';
import type { SubmittedAutomation } from '#shared/workflows/definition.ts';
import type { BrowserLocks } from '../browser/contract.ts';
import type { ResolveSkillRoute } from '../planner/skills/skill-route.ts';
import type { BrowserPage, BrowserRuntime } from '../runtime/browser-runtimes.ts';

/** What workflows need of skills, and of the hosted automation service. */
export interface SkillsForWorkflows {
  loadSkillRegistry(): Promise<{ readonly skills: readonly SkillManifest[] }>;
  /** Whether it only asks the hosted AI, and so may run beside other steps. */
  independentAISkill(skill: SkillManifest): boolean;
  readonly resolveSkillRoute: ResolveSkillRoute;
  /** Runs one skill for one step. A refusal is a result; only what nobody expects is thrown. */
  executeRegisteredSkill(call: SkillCall): Promise<SkillExecutionResult>;

  /** The workflows of the signed catalog. Null, like the two lists below, where no service is configured. */
  loadWorkflowCatalog(options?: {
    readonly staleWhileRevalidate?: boolean;
  }): Promise<readonly WorkflowCatalogEntry[] | null>;
  fetchCommunityWorkflows(): Promise<readonly unknown[] | null>;
  fetchMyWorkflowSubmissions(): Promise<readonly unknown[] | null>;
  submitWorkflowForReview(submission: SubmittedAutomation): Promise<SubmissionReply>;
}

export interface SkillCall {
  readonly skill: SkillManifest;
  /** With the bindings resolved. */
  readonly inputs: SkillInputs;
  readonly run: WorkflowRun;
  readonly step: WorkflowStep;
  /** Null when the browser could not be started, or the skill needs none. */
  readonly browserRuntime: BrowserRuntime | null;
  /** What a browser action of the skill works with. Each lock gives up after 15 s of waiting. */
  readonly browser: Pick<BrowserLocks, 'withBrowserPageLock' | 'withBrowserProfileLock'> & {
    /** The tab from which the run was launched. */
    readonly preferredBrowserPage: BrowserPage | null;
  };
}

/** What a skill gives, as far as the run engine reads it. */
export interface SkillExecutionResult {
  readonly ok: boolean;
  /** What later steps may bind to; without it, `data`. */
  readonly output?: unknown;
  readonly data?: unknown;
  /** Members of the output that must not be stored. */
  readonly sensitiveOutputFields?: readonly unknown[];
  readonly message?: string | null;
  readonly error?: string | null;
  readonly reason?: Reason | null;

  /** The step stops for the user, and does not fail. A `status` of `needs_input` says the same. */
  readonly needsUserInput?: boolean;
  readonly missingFields?: readonly unknown[];
  readonly integration?: string | null;
  /** What Google has to be asked for first, and the app that needs it. */
  readonly requiredPermissions?: unknown;
  readonly loginService?: string | null;

  readonly status?: string | number;
  readonly outcomeUnknown?: boolean;
  readonly retryable?: boolean;
  readonly supportCode?: string | null;

  readonly action?: string;
  /** The route that ran; where none could, all that is known of why. */
  readonly route?: unknown;
}
