// Who may import whom: the rooms that each room may import, areas that meet in their contracts, no module that needs itself
// to load, and none that is forgotten.
import { posix } from 'node:path';

const APP = 'apps/desktop-agent/';
const UI = `${APP}renderer/`;

/**
 * The rooms, and what each may import besides itself and packages: what several need stands in `shared/`. Whatever lies in
 * no room, such as scripts, may import everything.
 */
const ROOMS: Readonly<Record<string, readonly string[]>> = {
  'shared/': [],
  [`${APP}common/`]: ['node:', 'shared/'],
  [`${APP}shell/`]: ['node:', 'shared/'],
  [`${APP}host/`]: ['node:', 'shared/', `${APP}common/`, `${APP}shell/`, 'services/'],
  [`${APP}src/`]: ['node:', 'shared/', `${APP}common/`],
  [`${UI}contracts/`]: ['shared/'],
  [`${UI}page/`]: ['shared/', `${UI}contracts/`],
  [`${UI}bundle/`]: ['shared/', `${UI}contracts/`, `${UI}page/`],
  [`${UI}controller/`]: ['shared/', `${UI}contracts/`, `${UI}page/`],
  'services/': ['node:', 'shared/'],
};

/** What the tests of all rooms may import, too, besides each other's helpers. */
const FOR_TESTS = ['node:', 'services/', 'scripts/', 'tests/'];

/**
 * In these rooms an area keeps its folder to itself. A folder is an area's when some room has an `area.ts` in a folder of
 * that name; every other is ground.
 */
const AREA_ROOMS = [`${APP}host/`, `${APP}src/`, `${UI}bundle/`, `${UI}controller/`, 'services/hosted/'];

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
  return [...findForeignRooms(imports), ...findTrespasses(imports), ...findCycles(imports)];
}

export function readImports(file: string, text: string, aliases: Readonly<Record<string, string>>): Import[] {
  const named = [
    ...[...text.matchAll(STATIC_IMPORT)].map(([, type, name = '']) => ({ name, eager: !type })),
    ...[...text.matchAll(DYNAMIC_IMPORT)].map(([, name = '']) => ({ name, eager: false })),
  ];
  return named.flatMap(({ name, eager }) => {
    if (name.startsWith('.')) return { target: posix.join(posix.dirname(file), name), eager };
    if (name.startsWith('node:')) return { target: name, eager };
    const [alias, ...rest] = name.split('/');
    const folder = aliases[`${alias}/*`];
    return folder ? { target: posix.normalize(folder.replace('*', rest.join('/'))), eager } : [];
  });
}

function* findForeignRooms(imports: ReadonlyMap<string, readonly Import[]>): Generator<string> {
  for (const [file, own] of imports) {
    const room = Object.keys(ROOMS).find((folder) => file.startsWith(folder));
    if (!room) continue;
    const allowed = [room, ...(ROOMS[room] ?? [])];
    const isTest = TEST_CODE.test(file);
    if (isTest) allowed.push(...FOR_TESTS, ...(room.startsWith(UI) ? [UI] : []));
    for (const { target } of own) {
      if (allowed.some((start) => target.startsWith(start)) || (isTest && TEST_CODE.test(target))) continue;
      yield `${file} imports ${target}. It may import only ${allowed.join(', ')}.`;
    }
  }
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
  const room = AREA_ROOMS.find((folder) => file.startsWith(folder));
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

/** Files that need no import: people start them, or a page loads their whole folder. */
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
