// Embeddings of a small model on the user's machine. Its package is optional: without it every call fails, and
// passages are ranked by their words.
import { homedir } from 'node:os';
import { join } from 'node:path';
import { MessageChannel, Worker } from 'node:worker_threads';

import { runnable } from '#common/bundles.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import type { EmbeddingRequest } from './embeddings.worker.ts';
import type { Vector } from './retrieval.ts';

const BATCH_SIZE = 8;

/** The thread with the model, which computes for seconds on end. One that has failed is forgotten. */
let model: { readonly worker: Worker; readonly failure: Promise<never> } | undefined;

export async function embedPdfPassages(texts: readonly string[]): Promise<Vector[]> {
  const vectors: Vector[] = [];
  for (let start = 0; start < texts.length; start += BATCH_SIZE) {
    vectors.push(...(await embed(texts.slice(start, start + BATCH_SIZE).map((text) => `passage: ${text}`))));
  }
  return vectors;
}

export async function embedPdfQuery(query: string): Promise<Vector> {
  return (await embed([`query: ${query}`]))[0]!;
}

async function embed(texts: readonly string[]): Promise<Vector[]> {
  model ??= startModel();
  const { port1, port2: reply } = new MessageChannel();
  const answer = new Promise<Vector[]>((resolve) => port1.once('message', resolve));
  model.worker.postMessage({ texts, reply } satisfies EmbeddingRequest, [reply]);
  try {
    return await Promise.race([answer, model.failure]);
  } finally {
    port1.close();
  }
}

function startModel(): NonNullable<typeof model> {
  const { ORVAN_DATA_DIR }: EnvironmentVariables = process.env;
  const folder = join(ORVAN_DATA_DIR || join(homedir(), '.orvanta'), 'models');
  const worker = new Worker(runnable(new URL('./embeddings.worker.ts', import.meta.url)), {
    workerData: folder,
  });
  const failure = new Promise<never>((_resolve, reject) => {
    worker.once('error', (error) => {
      model = undefined;
      reject(error);
    });
  });
  worker.unref();
  return { worker, failure };
}
