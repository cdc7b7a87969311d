// Read-only API programs that worked for an authored workflow, so that its next run need not ask the AI again.
import { join } from 'node:path';

import {
  readVersionedStore,
  updateVersionedStore,
  type VersionedStoreOptions,
} from '#common/storage/versioned-store.ts';
import { isRecord, listOf, matches } from '#shared/checks.ts';
import { digest } from '../../hosted/digest.ts';

const MOST_PROGRAMS = 30;

export interface VerifiedProgram {
  readonly provider: string;
  readonly risk: string;
  readonly summary: string;
  readonly code: string;
  readonly requiresNumericOutcome?: boolean;
}

const PROGRAM_STORE: VersionedStoreOptions<{
  programs: readonly { key: string; plan: VerifiedProgram; verifiedAt: string }[];
}> = {
  version: 1,
  holds: null,
  createDefault: () => ({ programs: [] }),
  migrate: ({ programs }) => ({ programs: listOf(programs).filter(isRecord) }),
};

const fileOf = (rootDir: string) => join(rootDir, 'data', 'workflow-programs.local.json');

/** The key under which a program is cached; null where none may be. `provider` names the site and the account too. */
export function workflowProgramKey(parts: {
  readonly definitionHash?: string | null;
  readonly provider: unknown;
  readonly goal: unknown;
  readonly scoreWeights?: unknown;
  readonly policyRevision?: unknown;
}): string | null {
  const { definitionHash, provider, goal, scoreWeights = null, policyRevision } = parts;
  if (!definitionHash || !matches(policyRevision, /^[0-9a-f]{64}$/)) return null;
  return digest({ definitionHash, provider, goal, scoreWeights, policyRevision, runtimeVersion: 2 });
}

export async function readWorkflowProgram(
  rootDir: string,
  key: string | null,
): Promise<VerifiedProgram | null> {
  if (!key) return null;
  const { programs } = await readVersionedStore(fileOf(rootDir), PROGRAM_STORE);
  return programs.find((entry) => entry.key === key)?.plan ?? null;
}

/** Keeps the program and none of its inputs. One that writes is never kept. */
export async function saveWorkflowProgram(
  rootDir: string,
  key: string | null,
  plan: VerifiedProgram,
): Promise<void> {
  const { provider, risk, summary, code, requiresNumericOutcome } = plan;
  if (!key || risk !== 'read_only') return;
  const entry = {
    key,
    plan: { provider, risk, summary, code, requiresNumericOutcome },
    verifiedAt: new Date().toISOString(),
  };
  await updateVersionedStore(fileOf(rootDir), PROGRAM_STORE, ({ programs }) => ({
    programs: [...programs.filter((other) => other.key !== key), entry].slice(-MOST_PROGRAMS),
  }));
}
