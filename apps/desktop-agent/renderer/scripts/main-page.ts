import { readdir, readFile } from 'node:fs/promises';
import { basename, join } from 'node:path';

const RENDERER = join(import.meta.dirname, '..');
const PLACE = /<!-- place: ([\w-]+) -->/g;
const SECTION = /<!-- into: ([\w-]+) (\d+) -->([\s\S]*?)(?=<!-- into: |$)/g;

/** The markup of the main window's page: its frame, with the `markup.html` of every area in its places. */
export async function readMainPage(): Promise<string> {
  const bundle = join(RENDERER, 'bundle');
  const files = (await readdir(bundle, { recursive: true })).filter(
    (file) => basename(file) === 'markup.html',
  );
  const markups = await Promise.all(files.sort().map((file) => readFile(join(bundle, file), 'utf8')));
  return fillPlaces(await readFile(join(RENDERER, 'public/index.html'), 'utf8'), markups);
}

/**
 * Puts what follows each `<!-- into: NAME ORDER -->` where `<!-- place: NAME -->` stands, lower orders first.
 * A section may offer places of its own.
 */
export function fillPlaces(frame: string, markups: readonly string[]): string {
  const sections = markups
    .flatMap((markup) => [...markup.matchAll(SECTION)])
    .map(([, place = '', order, html = '']) => ({ place, order: Number(order), html: html.trim() }))
    .sort((one, other) => one.order - other.order);
  const unplaced = new Set(sections.map(({ place }) => place));

  function fill(html: string): string {
    return html.replace(PLACE, (_mark, name: string) => {
      unplaced.delete(name);
      return sections
        .filter(({ place }) => place === name)
        .map((section) => fill(section.html))
        .join('\n');
    });
  }

  const page = fill(frame);
  if (unplaced.size > 0) throw new Error(`The main page has no place named ${[...unplaced].join(', ')}.`);
  return page;
}
