import type { RouteRequest } from './route.ts';

/** The name in a target. What cannot be decoded names nothing that exists. */
export function decodeTarget(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return '';
  }
}

/** A query that is read by the names in the route's contract. */
type Query<Name> = string extends Name
  ? URLSearchParams
  : { get(name: Name): string | null; getAll(name: Name): string[] };

/** The query of a request. */
export function queryOf<Name>(
  request: Pick<RouteRequest<unknown, unknown, Name>, 'url' | 'declaredQuery'>,
): Query<Name>;
export function queryOf({ url }: Pick<RouteRequest, 'url'>): URLSearchParams {
  const [, query = ''] = url.split(/\?(.*)/s);
  return new URLSearchParams(query);
}
