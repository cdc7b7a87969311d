import { readFile } from 'node:fs/promises';
import { basename } from 'node:path';

const STUB = /\b(\w+): stub\b/g;

/** The features that the areas among these sources only hold a place for. */
export async function findStubbedFeatures(sources: readonly string[]): Promise<string[]> {
  const areas = sources.filter((file) => basename(file) === 'area.ts');
  const texts = await Promise.all(areas.map((file) => readFile(file, 'utf8')));
  return texts.flatMap((text) => [...text.matchAll(STUB)].map(([, name = '']) => name)).sort();
}
