import type { JsonRecord } from '#shared/checks.ts';
import type { DynamicApiPlan, SuppliedApi } from '#shared/programs/contract.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { SaidMessage } from '#shared/turns/history.ts';
import type { BrowserPage } from '../runtime/browser-runtimes.ts';

/** What a turn needs of programs. */
export interface DynamicPrograms {
  /** Runs the program only when it still writes what the user reviewed. */
  runApprovedDynamicApiPlan(
    plan: DynamicApiPlan,
    connection: SuppliedApi & { readonly redirectUri: string },
  ): Promise<TaskExecution>;
}

/** What other areas get as `areas.programs`. */
export interface Programs {
  /** The built-in API that a service's name means. */
  dynamicApiConnectionMetadata(service: string): { readonly id: string; readonly label: string } | null;
  /** Null when no API applies, or there is no credential for it. */
  executeDynamicApiGoal(goal: ApiGoal, options?: GoalOptions): Promise<TaskExecution | null>;
}

/** One sentence of work for a web API. */
export interface ApiGoal {
  readonly goal: string;
  readonly service: string;
  /** `read` asks Google only for leave to read. */
  readonly effect: string | null;
  readonly activeUrl?: string | null;
  readonly source?: unknown;
  readonly conversationMessages?: readonly SaidMessage[];
  readonly report?: JsonRecord;
  readonly scoreWeights?: unknown;
}

export interface GoalOptions {
  /** With both, the program runs against exactly that API. */
  readonly credential?: unknown;
  readonly providerDefinition?: unknown;
  /** No sign-in is begun for it. */
  readonly existingAccessOnly?: boolean;
  readonly expectedAccountEmail?: string | null;
  /** Nothing may be changed, not even with approval. */
  readonly readOnly?: boolean;
  readonly activeBrowserPage?: BrowserPage | null;
  /** Of the workflow that asks. A program that only reads is kept for its next run. */
  readonly definitionHash?: string;
}
