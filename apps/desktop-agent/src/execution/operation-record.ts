import { mkdir, open, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { atomicWriteJson, flushFolder } from '#common/storage/atomic-write.ts';
import { errorCode } from '#shared/coded-error.ts';
import { unknownExecutionOutcome } from './failure.ts';
import { currentExecution } from './scope.ts';

type OperationState = 'dispatching' | 'acknowledged' | 'unknown' | 'reconciled';

/** What the journal keeps of a write: that it was sent and what became of it, never what it held. */
interface ExternalOperationRecord {
  version: 1;
  operationId: string;
  state: OperationState;
  /** ISO time. */
  updatedAt: string;
}

export interface OperationRecord {
  /** Fails when the write was sent before, or may have been: it must not be sent twice. */
  claim(): Promise<void>;
  /** Forgets a claim whose write certainly did nothing. */
  withdraw(): Promise<void>;
  mark(state: OperationState): Promise<void>;
}

export function createOperationRecord(rootDir: string, operationId: string): OperationRecord {
  const file = recordFile(rootDir, operationId);
  let claimed = false;

  async function claim() {
    const folder = dirname(file);
    const isNewFolder = (await mkdir(folder, { recursive: true })) !== undefined;
    const handle = await open(file, 'wx', 0o600).catch((error) => {
      throw errorCode(error) === 'EEXIST' ? unknownExecutionOutcome(error, operationId) : error;
    });
    claimed = true;
    try {
      await handle.writeFile(JSON.stringify(describe(operationId, 'dispatching')));
      await handle.sync();
    } finally {
      await handle.close();
    }
    // After a power cut a file is only there when its name is.
    for (const holder of isNewFolder ? [folder, dirname(folder), rootDir] : [folder])
      await flushFolder(holder);
  }

  async function withdraw() {
    if (claimed) await rm(file, { force: true }).catch(() => {});
  }

  const mark = (state: OperationState) => atomicWriteJson(file, describe(operationId, state));

  return Object.freeze({ claim, withdraw, mark });
}

/**
 * Settles an operation whose outcome was unknown, for an adapter that has read the outside state back and seen the
 * write there.
 */
export async function reconcileExternalOperation(
  rootDir: string | undefined,
  operationId: string,
): Promise<void> {
  const scope = currentExecution();
  if (!scope || scope.privateSession || !rootDir || !/^[0-9a-f]{64}$/.test(operationId)) return;
  await atomicWriteJson(recordFile(rootDir, operationId), describe(operationId, 'reconciled'));
}

function recordFile(rootDir: string, operationId: string): string {
  return join(rootDir, 'data', 'execution-outcomes', `${operationId}.json`);
}

function describe(operationId: string, state: OperationState): ExternalOperationRecord {
  return { version: 1, operationId, state, updatedAt: new Date().toISOString() };
}
