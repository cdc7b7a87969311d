// Names that the compiler sees as mere text. One that is mistyped, or forgotten on the other side, does nothing and
// says nothing.

const PAGE = 'apps/desktop-agent/renderer/';
const RUNTIME = 'apps/desktop-agent/src/';
const TEST_CODE = /\.test\.tsx?$|\/testing\//;

const ROUTE_OF_CONTRACT = /^ +'([A-Z]+ (\/[^']*))': \{/gm;
const ASKED_ID = /(?:getElementById\(|\banchor=)['"]([\w-]+)['"]/g;
const TEXT = /['"`]([\w-]+)['"`]/g;
const USED_PROPERTY = /var\((--[\w-]+)\)/g;
const SET_PROPERTY = /['"`]?(--[\w-]+)['"`]?\]?\s*[:,]/g;
const CONTROL_CLASS = /(?<=\bclass(?:Name)?="[^"]*)\bui-[\w-]+/g;
const STYLED_CLASS = /\.(ui-[\w-]+)/g;

/** One line for each name that nothing answers to. `sources` holds every text by its path from the project's root. */
export function findUnknownNames(sources: ReadonlyMap<string, string>): string[] {
  const texts = [...sources].filter(([file]) => !TEST_CODE.test(file));
  const page = texts.filter(([file]) => file.startsWith(PAGE));
  const runtime = texts.filter(([file]) => file.startsWith(RUNTIME)).map(([, text]) => text);

  const isServed = (route: string, path: string) =>
    [`'${route}'`, `'${path.slice(0, path.lastIndexOf('/') + 1)}'`].some((name) =>
      runtime.some((text) => text.includes(name)),
    );
  const contracts = texts.filter(([file]) => /^shared\/[\w-]+\/contract\.ts$/.test(file));
  const unserved = contracts.flatMap(([file, text]) =>
    [...text.matchAll(ROUTE_OF_CONTRACT)]
      .filter(([, route = '', path = '']) => !isServed(route, path))
      .map(([, route]) => `${file} promises "${route}", which no area of the runtime serves.`),
  );

  const askedIds = countOf(page, ASKED_ID);
  const allTexts = countOf(page, TEXT);
  const ids = (id: string) => (allTexts.get(id) ?? 0) > (askedIds.get(id) ?? 0);
  const properties = countOf(page, SET_PROPERTY);
  const classes = countOf(page, STYLED_CLASS);
  return [
    ...unserved,
    ...unknown(page, ASKED_ID, ids, (id) => `the id "${id}", which no element has`),
    ...unknown(
      page,
      USED_PROPERTY,
      (name) => properties.has(name),
      (name) => `${name}, which nothing sets`,
    ),
    ...unknown(
      page,
      CONTROL_CLASS,
      (name) => classes.has(name),
      (name) => `the class "${name}", which has no style`,
    ),
  ];
}

type Texts = readonly (readonly [file: string, text: string])[];

function countOf(texts: Texts, pattern: RegExp): ReadonlyMap<string, number> {
  const counts = new Map<string, number>();
  for (const [, text] of texts)
    for (const [, name = ''] of text.matchAll(pattern)) counts.set(name, (counts.get(name) ?? 0) + 1);
  return counts;
}

function unknown(
  texts: Texts,
  pattern: RegExp,
  isKnown: (name: string) => boolean,
  say: (name: string) => string,
): string[] {
  return texts.flatMap(([file, text]) =>
    [...text.matchAll(pattern)]
      .map(([whole, name = whole]) => name)
      .filter((name) => !isKnown(name))
      .map((name) => `${file} uses ${say(name)}.`),
  );
}
