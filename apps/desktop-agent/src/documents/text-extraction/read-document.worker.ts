// Reads one document and ends. Whatever the parser holds is released with the thread.
import { parentPort, workerData } from 'node:worker_threads';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';

export interface PdfPages {
  readonly pages: readonly { readonly num: number; readonly text: string }[];
  readonly total: number;
}

export type DocumentJob = keyof typeof JOBS;
export type DocumentJobResults = { [Job in DocumentJob]: Awaited<ReturnType<(typeof JOBS)[Job]>> };

const PREVIEW_WIDTH = 640;

const JOBS = {
  async pdfPages(bytes: Uint8Array): Promise<PdfPages> {
    const { extractor, pdf } = await openPdf(bytes);
    const { text, totalPages } = await extractor.extractText(pdf);
    return { pages: text.map((text, index) => ({ num: index + 1, text })), total: totalPages };
  },

  async pdfPreview(bytes: Uint8Array): Promise<string> {
    const { extractor, pdf } = await openPdf(bytes);
    const canvasImport = () => import('@napi-rs/canvas');
    return extractor.renderPageAsImage(pdf, 1, { canvasImport, width: PREVIEW_WIDTH, toDataURL: true });
  },

  async docxText(bytes: Uint8Array): Promise<string> {
    const { extractRawText } = await import('mammoth');
    return (await extractRawText({ buffer: Buffer.from(bytes) })).value;
  },
};

async function openPdf(bytes: Uint8Array) {
  const { ORVAN_SOURCE_DESKTOP, ORVAN_DEV_PDF_MODULE }: EnvironmentVariables = process.env;
  const standIn = ORVAN_SOURCE_DESKTOP === '1' && ORVAN_DEV_PDF_MODULE;
  const extractor: typeof import('unpdf') = await (standIn ? import(standIn) : import('unpdf'));
  // A font in a PDF must never become code.
  const options = { isEvalSupported: false, verbosity: 0 };
  return { extractor, pdf: await extractor.getDocumentProxy(bytes, options) };
}

const { job, bytes } = workerData as { job: DocumentJob; bytes: Uint8Array };
// The bytes may be a view of a larger buffer, which the parser would take as a whole.
parentPort?.postMessage(await JOBS[job](new Uint8Array(bytes)));
