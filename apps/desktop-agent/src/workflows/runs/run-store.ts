import { join } from 'node:path';

import {
  readVersionedStore,
  updateVersionedStore,
  type VersionedStoreOptions,
} from '#common/storage/versioned-store.ts';
import { isRecord, listOf } from '#shared/checks.ts';
import { replaceToldSecrets } from '#shared/secrets/hide-secrets.ts';
import { MASK } from '#shared/secrets/typed-secrets.ts';
import { redactSensitiveWorkflowOutputs } from '#shared/workflows/redaction.ts';
import type { WorkflowRun } from '#shared/workflows/run.ts';

const MOST_RUNS = 200;

const WORKFLOW_RUN_STORE: VersionedStoreOptions<{ runs: readonly WorkflowRun[] }> = {
  version: 1,
  holds: 'runs',
  keepsCopy: true,
  // Hides newly known secrets in the stored runs. One that is over was masked when it ended.
  secretsIn: ({ runs, ...rest }, standIn) => ({
    ...rest,
    runs: runs.map((run) => (run.status === 'completed' ? run : replaceToldSecrets(run, standIn))),
  }),
  createDefault: () => ({ runs: [] }),
  migrate: ({ runs }) => ({ runs: listOf(runs).filter(isRecord) }),
};

/** The latest runs. The file holds them redacted; an unfinished run's sensitive outputs wait in memory. */
export function createRunStore(rootDir: string) {
  const file = join(rootDir, 'data', 'workflow-runs.local.json');
  const unredacted = new Map<string, WorkflowRun>();
  const read = async () => (await readVersionedStore(file, WORKFLOW_RUN_STORE)).runs;
  const getWorkflowRun = async (runId: string) => (await read()).find(({ id }) => id === runId) ?? null;

  return Object.freeze({
    getWorkflowRun,
    listWorkflowRuns: async () => (await read()).toSorted((a, b) => b.updatedAt.localeCompare(a.updatedAt)),

    /** The run to go on with: with its sensitive outputs, unless the runtime has restarted since they were made. */
    async loadWorkflowRun(runId: string): Promise<WorkflowRun | null> {
      const stored = await getWorkflowRun(runId);
      return stored && structuredClone(unredacted.get(runId) ?? stored);
    },

    async saveWorkflowRun(run: WorkflowRun): Promise<WorkflowRun> {
      run.updatedAt = new Date().toISOString();
      const redacted = redactSensitiveWorkflowOutputs(run);
      // Whoever goes on with it needs what the person told: a PIN for the mail that is still to be approved.
      const copy = run.status === 'completed' ? replaceToldSecrets(redacted, () => MASK) : redacted;
      const whole = holdsSecrets(run) && run.status !== 'completed' ? structuredClone(run) : null;
      const written = await updateVersionedStore(file, WORKFLOW_RUN_STORE, ({ runs }) => {
        const place = runs.findIndex(({ id }) => id === run.id);
        return { runs: (place < 0 ? [...runs, copy] : runs.with(place, copy)).slice(-MOST_RUNS) };
      });
      if (whole) unredacted.set(run.id, whole);
      else unredacted.delete(run.id);
      for (const kept of unredacted.keys()) {
        if (!written.runs.some(({ id }) => id === kept)) unredacted.delete(kept);
      }
      return run;
    },
  });
}

export function holdsSecrets({ stepRuns }: WorkflowRun): boolean {
  return stepRuns.some(({ sensitiveOutputFields }) => sensitiveOutputFields.length > 0);
}
