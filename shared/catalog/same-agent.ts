/**
 * Whether two ids name one agent. Catalogs may write them with capitals, links never do. Pages ask this too, which
 * can't load the catalogs' own modules.
 */
export function isSameAgent(id: string, other: string): boolean {
  return id.toLowerCase() === other.toLowerCase();
}
