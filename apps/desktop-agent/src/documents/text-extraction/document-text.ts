// The text of PDF and word-processor files. They come from outside and may be built to take all time or memory, so
// each is read in a thread of its own, which is ended when it takes too much of either.
import { Worker } from 'node:worker_threads';

import { runnable } from '#common/bundles.ts';
import { codedError } from '#shared/coded-error.ts';
import {
  getRequestCancellationSignal,
  raceRequestCancellation,
} from '../../execution/request-cancellation.ts';
import type { DocumentJob, DocumentJobResults, PdfPages } from './read-document.worker.ts';

export type { PdfPages };

export interface ReadingLimits {
  readonly timeoutMs?: number;
  /** For unpacked streams, which no limit of the heap covers. */
  readonly unpackedBytes?: number;
}

const HEAP_MB = 512;
const MEMORY_CHECK_MS = 100;

/** The text of each page. Fails for a damaged, locked or endless PDF, in words that the user can be shown. */
export function extractPdfPages(pdf: Uint8Array, limits?: ReadingLimits): Promise<PdfPages> {
  return runJob('pdfPages', pdf, limits);
}

export async function extractPdfText(pdf: Uint8Array): Promise<string> {
  const { pages } = await extractPdfPages(pdf);
  return pages.map(({ text }) => text).join('\n\n');
}

/** The first page as a data URL of a picture 640 pixels wide, or null when it cannot be drawn. */
export function previewPdfPage(pdf: Uint8Array): Promise<string | null> {
  return runJob('pdfPreview', pdf).catch(() => null);
}

export function extractDocxText(docx: Uint8Array): Promise<string> {
  return runJob('docxText', docx);
}

async function runJob<Job extends DocumentJob>(
  job: Job,
  bytes: Uint8Array,
  { timeoutMs = 30_000, unpackedBytes = 512 * 1024 * 1024 }: ReadingLimits = {},
): Promise<DocumentJobResults[Job]> {
  const worker = new Worker(runnable(new URL('./read-document.worker.ts', import.meta.url)), {
    workerData: { job, bytes },
    resourceLimits: { maxOldGenerationSizeMb: HEAP_MB },
  });
  const { promise, resolve, reject } = Promise.withResolvers<DocumentJobResults[Job]>();
  const giveUp = () =>
    reject(codedError('DOCUMENT_TOO_COMPLEX', 'This document is too large or complex to read.'));
  const unreadable = (cause: unknown) =>
    reject(
      codedError('DOCUMENT_UNREADABLE', 'This document is damaged or protected by a password.', { cause }),
    );
  worker.once('message', resolve).once('exit', unreadable);
  worker.on('error', (error: NodeJS.ErrnoException) =>
    error.code === 'ERR_WORKER_OUT_OF_MEMORY' ? giveUp() : unreadable(error),
  );
  const deadline = setTimeout(giveUp, timeoutMs);
  const watch = setInterval(async () => {
    const memory = await worker.getHeapStatistics().catch(() => null);
    if (memory && memory.external_memory > unpackedBytes) giveUp();
  }, MEMORY_CHECK_MS);
  // After a cancellation nobody waits for it any more.
  promise.catch(() => {});
  try {
    return await raceRequestCancellation(getRequestCancellationSignal(), () => promise);
  } finally {
    clearTimeout(deadline);
    clearInterval(watch);
    void worker.terminate();
  }
}
