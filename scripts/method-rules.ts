// What the columns of the host methods' table say, held to the pages and contracts that it is about.
import { posix } from 'node:path';

import { readImports } from './import-rules.ts';

const TABLE = 'shared/bridge/host-methods.ts';
const BUNDLE = 'apps/desktop-agent/renderer/bundle/';
const CONTROLLER = 'apps/desktop-agent/renderer/controller/';

const NOT_INTERNAL = /^ {2}(\w+): \{[^}]*\binternal: false/gm;
const AS_RECORD = /^ {2}(\w+): \{[^}]*\basRecord: \[([^\]]*)\]/gm;

/** A page that is shown as an internal document, and the islands in it. */
const INTERNAL_PAGE = /<section[^>]* data-routes=.*?<\/section>/gs;
const ISLAND = /data-island="([\w-]+)"/g;
/** Only internal documents have routes. */
const HEARS_ROUTES = /\bdocuments\.onRoute\(/;
/** No page counts on a host method to be there. */
const CALLED = /\.(\w+)\?\.\(/g;

type Sources = ReadonlyMap<string, string>;

/** One line for each method that an internal document calls and may not, and for each argument under another's name. */
export function findMethodFaults(sources: Sources, aliases: Readonly<Record<string, string>>): string[] {
  const table = sources.get(TABLE) ?? '';
  return [...findRefused(sources, aliases, table), ...findSwapped(sources, table)];
}

function findRefused(sources: Sources, aliases: Readonly<Record<string, string>>, table: string): string[] {
  const refused = new Set(Array.from(table.matchAll(NOT_INTERNAL), ([, method = '']) => method));
  const controllers = [...sources].filter(
    ([file, text]) => file.startsWith(CONTROLLER) && HEARS_ROUTES.test(text),
  );
  const shown = new Set([...islandFiles(sources, aliases), ...controllers.map(([file]) => file)]);
  // A set also gives what is added to it meanwhile.
  for (const file of shown) {
    for (const { target, eager } of readImports(file, sources.get(file) ?? '', aliases))
      if (eager && target.startsWith(BUNDLE)) shown.add(target);
  }
  return [...shown].flatMap((file) => {
    const called = new Set(Array.from(sources.get(file)?.matchAll(CALLED) ?? [], ([, name = '']) => name));
    return [...called.intersection(refused)].map(
      (method) => `${file} is part of an internal document, to which ${TABLE} refuses "${method}".`,
    );
  });
}

/** The modules with the islands of internal documents, as the areas' tables name them. */
function islandFiles(sources: Sources, aliases: Readonly<Record<string, string>>): string[] {
  return [...sources].flatMap(([file, markup]) => {
    if (!file.startsWith(BUNDLE) || !file.endsWith('.html')) return [];
    const area = posix.join(posix.dirname(file), 'area.ts');
    const table = sources.get(area) ?? '';
    const imported = readImports(area, table, aliases).map(({ target }) => target);
    const islands = (markup.match(INTERNAL_PAGE) ?? []).flatMap((page) => [...page.matchAll(ISLAND)]);
    return islands.flatMap(([, island]) => {
      const [, component] = table.match(new RegExp(`'${island}': (?:\\w+\\()?([A-Z]\\w+)`)) ?? [];
      const made = new RegExp(`^export (?:const|function) ${component}\\b`, 'm');
      return imported.filter((target) => made.test(sources.get(target) ?? ''));
    });
  });
}

function findSwapped(sources: Sources, table: string): string[] {
  const contracts = [...sources].flatMap(([file, text]) => (file.endsWith('/contract.ts') ? text : []));
  return Array.from(table.matchAll(AS_RECORD)).flatMap(([, method, names = '']) => {
    const declaration = new RegExp(`^ {4}${method}\\(([^)]*)\\)`, 'm');
    const [, declared = ''] = contracts.map((text) => text.match(declaration)).find(Boolean) ?? [];
    const parameters = Array.from(declared.matchAll(/(\w+)\??:/g), ([, name]) => name);
    const isSwapped = Array.from(names.matchAll(/\w+/g)).some(
      ([name], index) => parameters.includes(name) && parameters[index] !== name,
    );
    return isSwapped ? `${TABLE} gives "${method}" its arguments under each other's names.` : [];
  });
}
