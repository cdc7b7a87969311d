// How a process puts its areas together. Each has an `area.ts` whose `create` says what the area brings.

type Entries = Record<string, { create(ground: never): { readonly service?: unknown } }>;

/** An `area.ts`, as the process that makes the area sees it. */
export interface AreaEntry<Ground, Parts> {
  create(ground: Ground): Parts & { readonly service?: unknown };
}

/** Each area's service by the area's name, typed by what its `create` returns. */
export type ServicesOf<Areas extends Entries> = {
  readonly [Name in keyof Areas]: ReturnType<Areas[Name]['create']>['service'];
};

/** The `service` of what `create` returns; an area that offers others nothing has none. */
export type WithService<Service> = [Service] extends [undefined]
  ? { readonly service?: undefined }
  : { readonly service: Service };

/** Makes each area once, when it is first asked for, so that one may use another while it is being made itself. */
export function createAreas<Areas extends Entries, Area extends { readonly service?: unknown }>(
  entries: Areas,
  create: (entry: Areas[keyof Areas]) => Area,
): { readonly areas: ServicesOf<Areas>; readonly allAreas: () => Area[] } {
  const names = Object.keys(entries);
  const made = new Map<string, Area>();
  const underWay: string[] = [];

  function get(name: string): Area {
    const known = made.get(name);
    if (known) return known;
    if (underWay.includes(name)) {
      const circle = [...underWay.slice(underWay.indexOf(name)), name].join(' → ');
      throw new Error(`Areas need each other to be made (${circle}). Let one ask when it needs the other.`);
    }
    underWay.push(name);
    try {
      const area = create(entries[name as keyof Areas]);
      made.set(name, area);
      return area;
    } finally {
      underWay.pop();
    }
  }

  const areas = {} as ServicesOf<Areas>;
  for (const name of names) Object.defineProperty(areas, name, { get: () => get(name).service });
  return Object.freeze({ areas, allAreas: () => names.map(get) });
}

/** Joins what the areas bring under names of their own choice. A name that two of them claim is a mistake. */
export function joinTables<Table extends object>(tables: readonly (Table | undefined)[]): Table {
  const joined = new Map<string, unknown>();
  for (const [name, value] of tables.flatMap((table) => Object.entries(table ?? {}))) {
    if (joined.has(name)) throw new Error(`Two areas bring "${name}".`);
    joined.set(name, value);
  }
  return Object.fromEntries(joined) as Table;
}
