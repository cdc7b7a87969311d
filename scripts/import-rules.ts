// The rules on imports that the linter's patterns cannot tell: areas meet in their contracts, no module needs itself to
// load, and none is forgotten.
import { posix } from 'node:path';

/** In these rooms a folder is an area's when some room has an `area.ts` in a folder of that name; every other is ground. */
const ROOMS = [
  'apps/desktop-agent/host/',
  'apps/desktop-agent/src/',
  'apps/desktop-agent/renderer/bundle/',
  'apps/desktop-agent/renderer/controller/',
  'services/hosted/',
];

/** Ground that is listed like an area. */
const LISTED_GROUND = ['core', 'start'];

const TEST_CODE = /\.test\.tsx?$|\/testing\/|\/open-test-[^/]+$/;
const STATIC_IMPORT = /^(?:import|export)( type\b)?(?:[\w\s{},*$]*?\bfrom)? '([^']+)'(?: with .+)?;/gm;
const DYNAMIC_IMPORT = /\bimport\(\s*'([^']+)'/g;

interface Import {
  readonly target: string;
  /** Loaded before the importing module runs: neither types alone nor asked for later. */
  readonly eager: boolean;
}

/**
 * One line for each broken rule.
 *
 * @param sources The text of every module, by its path from the project's root.
 * @param aliases The `imports` of the package file.
 */
export function findImportFaults(
  sources: ReadonlyMap<string, string>,
  aliases: Readonly<Record<string, string>>,
): string[] {
  const imports = new Map([...sources].map(([file, text]) => [file, readImports(file, text, aliases)]));
  return [...findTrespasses(imports), ...findCycles(imports)];
}

export function readImports(file: string, text: string, aliases: Readonly<Record<string, string>>): Import[] {
  const named = [
    ...[...text.matchAll(STATIC_IMPORT)].map(([, type, name = '']) => ({ name, eager: !type })),
    ...[...text.matchAll(DYNAMIC_IMPORT)].map(([, name = '']) => ({ name, eager: false })),
  ];
  return named.flatMap(({ name, eager }) => {
    if (name.startsWith('.')) return { target: posix.join(posix.dirname(file), name), eager };
    const [alias, ...rest] = name.split('/');
    const folder = aliases[`${alias}/*`];
    return folder ? { target: posix.normalize(folder.replace('*', rest.join('/'))), eager } : [];
  });
}

function* findTrespasses(imports: ReadonlyMap<string, readonly Import[]>): Generator<string> {
  const areas = new Set(
    [...imports.keys()].filter((file) => file === `${folderIn(file)}area.ts`).map(nameOf),
  );
  for (const name of LISTED_GROUND) areas.delete(name);
  /** The folder of the area that a file belongs to. */
  const areaOf = (file: string) => (areas.has(nameOf(file)) ? folderIn(file) : undefined);
  for (const [file, own] of imports) {
    const home = folderIn(file);
    if (!home || TEST_CODE.test(file)) continue;
    /** Lies in the room itself, like the list of its areas. */
    const isOfRoom = home === `${file}/`;
    for (const { target } of own) {
      const area = areaOf(target);
      if (!area || area === home || target === `${area}contract.ts`) continue;
      if (isOfRoom && target === `${area}area.ts`) continue;
      yield `${file} imports ${target}. Of an area only contract.ts may be imported: export it there.`;
    }
  }
}

/** The folder of a room in which a file lies, however deep. */
function folderIn(file: string): string | undefined {
  const room = ROOMS.find((folder) => file.startsWith(folder));
  return room && `${room}${file.slice(room.length).split('/')[0]}/`;
}

const nameOf = (file: string) => posix.basename(folderIn(file) ?? '');

function findCycles(imports: ReadonlyMap<string, readonly Import[]>): string[] {
  const faults: string[] = [];
  const seen = new Set<string>();
  const road: string[] = [];

  function visit(file: string): void {
    if (road.includes(file)) {
      faults.push(`Import cycle:\n  ${[...road.slice(road.indexOf(file)), file].join('\n  → ')}`);
    }
    if (seen.has(file)) return;
    seen.add(file);
    road.push(file);
    for (const { target, eager } of imports.get(file) ?? []) if (eager) visit(target);
    road.pop();
  }

  for (const file of imports.keys()) visit(file);
  return faults;
}

/** People start these, or a page loads its whole folder. */
const STARTED =
  /^(?:scripts|tests|legal)\/|\/page\/scripts\/|\/public\/|\/fixtures\/|\.d\.ts$|[.-]test\.tsx?$|\.html$|^[^/]+$/;
const NAMED = /'([^'\n]+\.tsx?)'/g;

/**
 * One line for each module, JSON table and style sheet that nobody imports or starts: an area that its room doesn't list,
 * for example. It takes what `findImportFaults` takes.
 */
export function findForgotten(
  sources: ReadonlyMap<string, string>,
  aliases: Readonly<Record<string, string>>,
): string[] {
  const imports = [...sources].flatMap(([file, text]) => readImports(file, text, aliases));
  const imported = new Set(imports.map(({ target }) => target));
  const named = new Set(
    [...sources].flatMap(([file, text]) =>
      [...text.matchAll(NAMED)].map(([, name = '']) =>
        name.startsWith('.') ? posix.join(posix.dirname(file), name) : name,
      ),
    ),
  );
  const isNamed = (file: string) => [...named].some((name) => file === name || file.endsWith(`/${name}`));
  return [...sources.keys()]
    .filter((file) => !STARTED.test(file) && !imported.has(file) && !isNamed(file))
    .map((file) => `${file} is imported by nobody.`);
}
