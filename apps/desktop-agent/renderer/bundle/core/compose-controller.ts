type Merged<Capabilities> = Capabilities extends readonly [infer First, ...infer Rest]
  ? First & Merged<Rest>
  : unknown;

/** One controller of several. Two that offer the same operation are a mistake, which must not wait to be noticed. */
export function composeController<const Capabilities extends readonly object[]>(
  name: string,
  capabilities: Capabilities,
): Readonly<Merged<Capabilities>> {
  const members = new Map<string, unknown>();
  for (const [member, operation] of capabilities.flatMap(Object.entries)) {
    if (members.has(member)) throw new Error(`${name} controller capability is duplicated: ${member}`);
    members.set(member, operation);
  }
  return Object.freeze(Object.fromEntries(members)) as Readonly<Merged<Capabilities>>;
}
