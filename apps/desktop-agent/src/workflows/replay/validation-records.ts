// What the AI has said of a recording, kept so that later replays need not ask again. Losing it only costs a call.
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';

import { atomicWriteJson } from '#common/storage/atomic-write.ts';
import { type JsonRecord, membersOf } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import { currentExecution } from '../../execution/scope.ts';
import { digest } from '../../hosted/digest.ts';
import { sanitizeRecording } from '../recording/recording-format.ts';

/**
 * The version of the policy for replays. Raising it makes every record unreachable: that is how a stricter
 * policy for replays takes effect.
 */
const POLICY_VERSION = 1;

export interface ReplayValidationRecord {
  readonly analysis?: { readonly ok: true; readonly data: JsonRecord };
  /** Of the last outcome that the verifier accepted after a replay without mishap. */
  readonly outcomeKey?: string | null;
  readonly outcomeConfidence?: number;
  /** What the verifier said of it, for the person. */
  outcomeReason?: string;
}

export type ValidationRecords = ReturnType<typeof createValidationRecords>;

/** A file for each goal and exact recording. Neither reading nor writing ever fails. */
export function createValidationRecords(rootDir: string) {
  function fileOf(goal: string, recording: unknown): string {
    const key = digest({ version: POLICY_VERSION, goal, recording: sanitizeRecording(recording) });
    return join(rootDir, 'data', 'replay-validation', `${key}.json`);
  }

  async function read(goal: string, recording: unknown): Promise<ReplayValidationRecord> {
    return membersOf(parseJson(await readFile(fileOf(goal, recording), 'utf8').catch(() => '')));
  }

  async function add(goal: string, recording: unknown, members: ReplayValidationRecord): Promise<void> {
    const record = { ...(await read(goal, recording)), ...members };
    if (currentExecution()?.privateSession) delete record.outcomeReason;
    await atomicWriteJson(fileOf(goal, recording), record).catch(() => {});
  }

  return Object.freeze({ read, add });
}
