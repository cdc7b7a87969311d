import { mkdir, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';

import { atomicWrite } from '#common/storage/atomic-write.ts';
import { setAsideSync } from '#common/storage/damage-reports.ts';
import { createFileQueue } from '#common/storage/file-queue.ts';
import { unlessMissing } from '#common/storage/unless-missing.ts';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { listOf } from '#shared/checks.ts';
import { errorCode, failureFacts } from '#shared/coded-error.ts';
import { parseJson } from '#shared/parse-json.ts';
import { runtimeLog } from '../../runtime/runtime-log.ts';
import type { BillingRequest } from './billing-requests.ts';
import type { BillingReservation } from './billing-scope.ts';

/** How a reserved task ended. */
export interface Settlement extends BillingReservation {
  readonly status: 'completed' | 'failed';
  readonly outcome: TaskOutcome;
}

/** What a settlement tells of the result: nothing of the person's. */
export interface TaskOutcome {
  /** How far the task came, and why it ended there. */
  readonly stage?: string;
  readonly reason?: string;
  readonly code?: string;
  readonly requestId?: string;
  readonly resultCount?: number;
  readonly verifiedResultCount?: number;
}

export interface Settlements {
  /** Keeps the settlement until the service has taken it, also over the end of the process. */
  settle(settlement: Settlement): Promise<void>;
  /** Sends again what is still kept. */
  retryPendingTaskSettlements(): Promise<{ attempted: number; settled: number }>;
}

type Kept = Settlement & { readonly queuedAt: string };

export function createSettlements(rootDir: string, billingRequest: BillingRequest): Settlements {
  const file = join(rootDir, 'data', 'billing', 'settlements.json');
  const queue = createFileQueue();

  async function settle(settlement: Settlement): Promise<void> {
    const kept = { ...settlement, queuedAt: new Date().toISOString() };
    await change((others) => [...others, kept], settlement);
    await send(settlement, 'settlement queued for retry');
  }

  /** Whether the service took it. One that it will never take is given up. */
  async function send(settlement: Settlement, ifRefused: string): Promise<boolean> {
    const accepted = await billingRequest('/settle', settlement).then(
      () => true,
      (error: unknown) => {
        const isInvalid = errorCode(error).trim() === 'BILLING_REQUEST_INVALID';
        logRefusal(isInvalid ? 'discarded permanently invalid settlement' : ifRefused, settlement, error);
        if (!isInvalid) throw error;
        return false;
      },
    );
    await change((others) => others, settlement);
    return accepted;
  }

  async function retryPendingTaskSettlements() {
    const kept = await queue.run(file, () => read(file));
    let settled = 0;
    for (const settlement of kept) {
      const accepted = await send(settlement, 'pending settlement retry failed').catch(() => false);
      if (accepted) settled++;
    }
    return { attempted: kept.length, settled };
  }

  /** Gives the change all that is kept but the settlement itself. */
  function change(update: (others: Kept[]) => Kept[], { requestId }: Settlement): Promise<void> {
    return queue.run(file, async () => {
      const others = (await read(file)).filter((kept) => kept.requestId !== requestId);
      await mkdir(dirname(file), { recursive: true, mode: 0o700 });
      await atomicWrite(file, JSON.stringify(update(others)));
    });
  }

  return { settle, retryPendingTaskSettlements };
}

async function read(file: string): Promise<Kept[]> {
  const text = await unlessMissing(readFile(file, 'utf8'));
  const kept = parseJson(text ?? '[]');
  if (!Array.isArray(kept)) setAsideSync(file, null);
  return listOf(kept) as Kept[];
}

function logRefusal(text: string, { requestId }: Settlement, error: unknown): void {
  const { status, code } = failureFacts(error);
  runtimeLog.warn(`${BRAND_NAME} billing`, text, { requestId, status, code });
}
