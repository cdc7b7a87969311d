import type { ControllerArea, PageParts } from './page-parts.ts';

/** Makes the page of the parts that the areas declare, and starts the areas in their order. */
export function composePage(listed: readonly ControllerArea[]): PageParts {
  const areas = listed.flatMap((area) => [area, ...(area.rooms ?? [])]);
  const page = {} as PageParts;
  const together = (member: 'overlays' | 'localAgents') => () =>
    Object.freeze(Object.assign({}, ...areas.map((area) => area[member]?.(page))));

  definePart(page, 'overlays', together('overlays'));
  definePart(page, 'localAgents', together('localAgents'));
  for (const [name, make] of areas.flatMap(({ parts = {} }) => Object.entries(parts)))
    definePart(page, name, make);
  Object.freeze(page);

  for (const area of areas) {
    for (const name of area.atStart ?? []) void page[name];
    area.start?.(page);
  }
  return page;
}

/** Lets `page` make a part when it is first asked for it. Parts that need each other to be made say so. */
function definePart(page: PageParts, name: string, make: (page: PageParts) => unknown): void {
  if (Object.hasOwn(page, name)) throw new Error(`Two areas bring the part "${name}".`);
  let made: { readonly part: unknown } | undefined;
  let isBeingMade = false;

  function get(): unknown {
    if (made) return made.part;
    if (isBeingMade)
      throw new Error(`The part "${name}" is asked for while it is being made: ask for it later.`);
    isBeingMade = true;
    try {
      made = { part: make(page) };
      return made.part;
    } finally {
      isBeingMade = false;
    }
  }

  Object.defineProperty(page, name, { get });
}
