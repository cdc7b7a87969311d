import { readFile } from 'node:fs/promises';
import { FEATURE_NAMES } from '../bundle/core/feature-names.ts';

const REGISTRATION = /\bregisterFeature\(\s*'(\w+)'/g;

/** The features that none of the bundled sources registers. */
export async function findStubbedFeatures(sources: readonly string[]): Promise<string[]> {
  const texts = await Promise.all(sources.map((file) => readFile(file, 'utf8').catch(() => '')));
  const registered = new Set(
    texts.flatMap((text) => [...text.matchAll(REGISTRATION)].map(([, name]) => name)),
  );
  return FEATURE_NAMES.filter((name) => !registered.has(name));
}
