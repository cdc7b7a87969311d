import type { JsonRecord } from '#shared/checks.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';

export interface DynamicPrograms {
  /** Runs the program only when it still writes what the user reviewed. */
  runApprovedDynamicApiPlan(
    plan: JsonRecord,
    options: JsonRecord & { readonly redirectUri: string },
  ): Promise<TaskExecution>;
}

/** For as long as no program can be written. */
export const noDynamicPrograms: DynamicPrograms = Object.freeze({
  async runApprovedDynamicApiPlan() {
    throw new Error('Programs are not available.');
  },
} satisfies DynamicPrograms);
