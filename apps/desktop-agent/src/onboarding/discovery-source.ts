// How the person heard of the product: their answer in the profile, and its one delivery to the hosted service.
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';

import { scheduleQuietly } from '#common/schedule.ts';
import {
  readVersionedStore,
  updateVersionedStore,
  type VersionedStoreOptions,
} from '#common/storage/versioned-store.ts';
import { membersOf } from '#shared/checks.ts';
import {
  isOnboardingDiscoverySource,
  type OnboardingDiscoverySource,
} from '#shared/text/onboarding-discovery-sources.ts';
import { invalidRequest } from '../runtime/request-errors.ts';

interface DiscoverySourceRecord {
  source: OnboardingDiscoverySource | null;
  /** Names one saved answer, so that the delivery of an earlier one doesn't count for it. */
  revision: string | null;
  selectedAt: string | null;
  /** The hosted service has this revision. */
  synced: boolean;
}

const LONGEST_REVISION = 100;
const RETRY_DELAY_MS = 60_000;

const STORE: VersionedStoreOptions<DiscoverySourceRecord> = {
  version: 2,
  holds: null,
  createDefault: () => ({ source: null, revision: null, selectedAt: null, synced: false }),
  migrate({ source: stored, revision, selectedAt, synced }) {
    const source = isOnboardingDiscoverySource(stored) ? stored : null;
    return {
      source,
      revision: revision ?? (source && `legacy:${source}`),
      selectedAt: typeof selectedAt === 'string' && !Number.isNaN(Date.parse(selectedAt)) ? selectedAt : null,
      synced: synced === true,
    };
  },
  validate({ source, revision }) {
    if (source === null) return;
    if (!isOnboardingDiscoverySource(source)) throw new Error('Invalid discovery source.');
    if (typeof revision !== 'string' || revision.length > LONGEST_REVISION)
      throw new Error('Invalid discovery-source revision.');
  },
};

export type DiscoverySource = ReturnType<typeof createDiscoverySource>;

export function createDiscoverySource(rootDir: string) {
  const file = join(rootDir, 'data', 'onboarding-discovery-source.local.json');
  const change = (edit: (record: DiscoverySourceRecord) => Partial<DiscoverySourceRecord>) =>
    updateVersionedStore(file, STORE, (record) => ({ ...record, ...edit(record) }));

  return Object.freeze({
    read: () => readVersionedStore(file, STORE),

    /** Saves the answer. The same one again stays the one that was delivered. */
    async save(source: unknown): Promise<OnboardingDiscoverySource> {
      if (!isOnboardingDiscoverySource(source)) throw invalidRequest('Choose a supported discovery source.');
      await change((record) =>
        record.source === source
          ? {}
          : { source, revision: randomUUID(), selectedAt: new Date().toISOString(), synced: false },
      );
      return source;
    },

    /** Gives an answer from before there were times the present one. */
    prepareDelivery: () =>
      change(({ source, selectedAt }) => ({
        selectedAt: selectedAt ?? (source && new Date().toISOString()),
      })),

    markSynced: (delivered: string | null) =>
      change(({ revision, synced }) => ({ synced: synced || revision === delivered })),
  });
}

export interface DeliveryResult {
  readonly synced?: unknown;
  readonly reason?: unknown;
}

/** Delivers the stored answer once, and tries again every minute until the hosted service has it. */
export function createDiscoverySourceDelivery({
  answer,
  recordSource,
  retryDelayMs = RETRY_DELAY_MS,
}: {
  readonly answer: DiscoverySource;
  readonly recordSource: (answer: { source: string; selectedAt: string }) => Promise<object>;
  readonly retryDelayMs?: number;
}) {
  let running: Promise<DeliveryResult> | undefined;
  let cancelRetry = () => {};
  let isDisposed = false;

  /** Delivers the answer. Never fails, and joins a delivery that is on its way. */
  function sync(): Promise<DeliveryResult> {
    if (isDisposed) return Promise.resolve({ synced: false, reason: 'disposed' });
    running ??= deliver().finally(() => {
      running = undefined;
    });
    return running;
  }

  async function deliver(): Promise<DeliveryResult> {
    cancelRetry();
    let isOpen = false;
    try {
      let record = await answer.read();
      if (!record.source) return { synced: false, reason: 'no_answer' };
      if (record.synced) return { synced: false, reason: 'already_synced' };
      if (!record.selectedAt) record = await answer.prepareDelivery();
      const { source, selectedAt, revision } = record;
      if (!source || !selectedAt) return { synced: false, reason: 'no_answer' };

      isOpen = true;
      const reply: DeliveryResult = membersOf(await recordSource({ source, selectedAt }));
      // The person may have chosen another answer meanwhile.
      if (reply.synced === true) isOpen = !(await answer.markSynced(revision)).synced;
      return reply;
    } catch {
      return { synced: false, reason: 'backend_unavailable' };
    } finally {
      if (isOpen && !isDisposed) cancelRetry = scheduleQuietly(() => void sync(), retryDelayMs);
    }
  }

  return Object.freeze({
    sync,
    dispose() {
      isDisposed = true;
      cancelRetry();
    },
  });
}
