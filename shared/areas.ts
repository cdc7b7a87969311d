/** The areas of one process, each made once. */
export interface AreaSet<Name extends string, Area> {
  /** Makes the area if it is not there yet, so that one may use another while it is being made itself. */
  get(name: Name): Area;
  /** Makes those that are left, and gives all in the order of their names. */
  all(): Area[];
}

export function createAreaSet<Name extends string, Area>(
  names: readonly Name[],
  create: (name: Name) => Area,
): AreaSet<Name, Area> {
  const made = new Map<Name, Area>();
  const underWay: Name[] = [];

  function get(name: Name): Area {
    const known = made.get(name);
    if (known) return known;
    if (underWay.includes(name)) {
      const circle = [...underWay.slice(underWay.indexOf(name)), name].join(' → ');
      throw new Error(`Areas need each other to be made (${circle}). Let one ask when it needs the other.`);
    }
    underWay.push(name);
    try {
      const area = create(name);
      made.set(name, area);
      return area;
    } finally {
      underWay.pop();
    }
  }

  return Object.freeze({ get, all: () => names.map(get) });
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
