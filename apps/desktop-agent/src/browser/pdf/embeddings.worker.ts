// Holds the embedding model. Any failure ends the thread, and the next use starts another.
import { type MessagePort, parentPort, workerData } from 'node:worker_threads';

const OPTIONAL_PACKAGE = '@huggingface/transformers';
const MODEL = 'Xenova/multilingual-e5-small';
const REVISION = '761b726dd34fb83930e26aab4e9ac3899aa1fa78';

/** The vectors go to `reply`. */
export interface EmbeddingRequest {
  readonly texts: readonly string[];
  readonly reply: MessagePort;
}

type Embed = (texts: readonly string[], options: object) => Promise<{ tolist(): number[][] }>;

const runtime: { pipeline(task: string, model: string, options: object): Promise<Embed> } = await import(
  OPTIONAL_PACKAGE
);
// Computes embeddings. The package fetches the model's files into that folder when they are not there yet.
const embed = await runtime.pipeline('feature-extraction', MODEL, {
  revision: REVISION,
  dtype: 'q8',
  cache_dir: workerData,
});

parentPort?.on('message', async ({ texts, reply }: EmbeddingRequest) => {
  reply.postMessage((await embed(texts, { pooling: 'mean', normalize: true })).tolist());
});
