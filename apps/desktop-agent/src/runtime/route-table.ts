import type { RouteHandler, RouteReply, RouteRequest } from './route.ts';

/** One route, with the one way in which it recognises its calls. */
export type Route = {
  readonly method: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';
  /** Answers the call. `rest` is what the route left open, still percent-encoded. */
  readonly answer: (request: RouteRequest, reply: RouteReply, rest: string) => unknown;
} & (
  | { /** The whole target: with a query string the call is another's. */ readonly exact: string }
  | { /** The target up to its query string. */ readonly path: string }
  | { /** The path with one segment open: `/api/things/:id/close`. */ readonly segment: string }
  | { /** The beginning of the target. */ readonly prefix: string }
);

/** Makes one handler of an area's routes. The first that recognises a call answers it. */
export function createRouteTable(routes: readonly Route[]): RouteHandler {
  return async (request, reply) => {
    for (const route of routes) {
      const rest = route.method === request.method ? match(route, request.url) : null;
      if (rest === null) continue;
      await route.answer(request, reply, rest);
      return true;
    }
    return false;
  };
}

/** What is left of the target, or null when the route does not recognise it. */
function match(route: Route, url: string): string | null {
  if ('exact' in route) return url === route.exact ? '' : null;
  if ('prefix' in route) return url.startsWith(route.prefix) ? url.slice(route.prefix.length) : null;
  const [path = ''] = url.split('?', 1);
  return 'path' in route ? (path === route.path ? '' : null) : openSegment(route.segment, path);
}

function openSegment(pattern: string, path: string): string | null {
  const [before = '', after = ''] = pattern.split(/:\w+/);
  const segment = path.slice(before.length, path.length - after.length);
  const isMatch = path === before + segment + after && segment !== '' && !segment.includes('/');
  return isMatch ? segment : null;
}
