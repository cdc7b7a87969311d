import { sha256 } from '#common/sha256.ts';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { listOf, membersOf } from '#shared/checks.ts';
import { codedError } from '#shared/coded-error.ts';
import type { WriteRecord } from '#shared/programs/contract.ts';
import { isOutcomeUnknown } from '../../execution/failure.ts';
import { withExecutionIdentity } from '../../execution/scope.ts';
import { DRIVE_UPLOAD_PATH, driveFolderIds } from '../requests/google-documents.ts';
import {
  normalizeProviderRequest,
  type OneClick,
  type ProviderAnswer,
  type ProviderRequest,
  performProviderRequest,
} from '../requests/provider-request.ts';
import type { ProviderSession } from '../requests/providers.ts';
import type { ReadRecord } from './types.ts';

export const REQUEST_LIMIT = 'DYNAMIC_API_REQUEST_LIMIT';

export interface HandlerOptions {
  readonly session: ProviderSession;
  readonly oneClick: () => OneClick;
  readonly maxRequests: number;
  /** Why this run may not even propose a write. */
  readonly readOnlyBecause: string | null;
  /** Without it the run is a preview: its writes are recorded and not sent. */
  readonly approved?: { readonly writes: readonly WriteRecord[]; readonly reads: readonly ReadRecord[] };
}

/** A write that was sent. Without an outcome it is still under way. */
export type AttemptedWrite = WriteRecord & {
  outcome?: 'completed' | 'rejected' | 'unknown';
  status?: number;
};

export interface RunRecord {
  requests: number;
  limitFailure: Error | null;
  readonly reads: ReadRecord[];
  /** In a preview those that are proposed; after approval those that were found to be the approved ones. */
  readonly writes: WriteRecord[];
  readonly attempted: AttemptedWrite[];
}

const PREVIEWED = { ok: true, status: 0, preview: true, data: { preview: true } };

/** Answers the requests of one run of a program, and keeps the record of them. */
export function createRequestHandler({
  session,
  oneClick,
  maxRequests,
  readOnlyBecause,
  approved,
}: HandlerOptions) {
  const record: RunRecord = { requests: 0, limitFailure: null, reads: [], writes: [], attempted: [] };
  const seenFolders = new Set<unknown>();
  /** Settles when the last write that arrived has its position. Null until one has arrived. */
  let lastWrite: Promise<unknown> | null = null;

  async function onRequest(value: unknown): Promise<unknown> {
    if (++record.requests > maxRequests) {
      const counts = { maxRequests, attemptedRequests: record.requests };
      record.limitFailure ??= codedError(
        REQUEST_LIMIT,
        'Generated API code exceeded the request limit.',
        counts,
      );
      throw record.limitFailure;
    }
    const request = normalizeProviderRequest(session, value);
    return request.write ? write(request) : read(request);
  }

  const perform = (request: ProviderRequest) => performProviderRequest(session, request, oneClick);

  async function read(request: ProviderRequest): Promise<ProviderAnswer> {
    const { fingerprint } = request;
    const replayed = approved && !lastWrite ? approved.reads[record.reads.length] : null;
    if (replayed !== null && replayed?.fingerprint !== fingerprint) {
      throw new Error(`The generated read sequence changed after approval, so ${BRAND_NAME} stopped it.`);
    }
    const answer = replayed?.answer ?? withExecutionIdentity('read', () => perform(request));
    if (!lastWrite) record.reads.push({ fingerprint, answer });
    if (session.id === 'google_drive')
      for (const id of driveFolderIds((await answer).data)) seenFolders.add(id);
    return answer;
  }

  async function write(asked: ProviderRequest): Promise<unknown> {
    if (readOnlyBecause) throw new Error(readOnlyBecause);
    const [folder] = listOf(membersOf(membersOf(asked.body).metadata).parents);
    if (
      session.id === 'google_drive' &&
      asked.url.pathname === DRIVE_UPLOAD_PATH &&
      folder &&
      !seenFolders.has(folder)
    ) {
      throw new Error(
        'The destination folder must be resolved from a verified Drive API read before document creation.',
      );
    }
    // Positions are given in the order of arrival, however long each message takes to inspect.
    const placing = Promise.all([inspected(asked), lastWrite]).then(([request]) => place(request));
    lastWrite = Promise.allSettled([placing, lastWrite]);
    const { request, shown, position } = await placing;
    if (!approved) return PREVIEWED;

    const attempt: AttemptedWrite = { ...shown };
    record.attempted.push(attempt);
    try {
      const answer = await withExecutionIdentity(['write', position], () => perform(request));
      Object.assign(attempt, { outcome: 'completed', status: answer.status });
      return answer;
    } catch (error) {
      const status = Number(membersOf(error).status) || 0;
      const isRejected = status >= 400 && status < 500 && status !== 408 && !isOutcomeUnknown(error);
      Object.assign(attempt, { outcome: isRejected ? 'rejected' : 'unknown', status });
      throw error;
    }
  }

  /** An unsubscription is approved for the address that its message names, so that is part of its fingerprint. */
  async function inspected(request: ProviderRequest): Promise<ProviderRequest> {
    if (!request.oneClickMessageId) return request;
    const inspection = await oneClick().inspectGmailOneClick(request.oneClickMessageId, session.accessToken);
    if (!inspection.available)
      throw new Error('The selected Gmail message has no verified one-click unsubscribe method.');
    const fingerprint = sha256(`${request.fingerprint}:${inspection.fingerprint}`);
    return { ...request, inspection, fingerprint };
  }

  function place(request: ProviderRequest) {
    const { method, path, fingerprint, inspection } = request;
    if (approved && approved.writes[record.writes.length]?.fingerprint !== fingerprint) {
      throw new Error(`A generated write changed after approval, so ${BRAND_NAME} stopped it.`);
    }
    const told = inspection && {
      sender: inspection.sender,
      subject: inspection.subject,
      destination: inspection.destination,
    };
    const shown = { method, path, body: told ?? request.body, fingerprint };
    return { request, shown, position: record.writes.push(shown) };
  }

  return { record, onRequest };
}
