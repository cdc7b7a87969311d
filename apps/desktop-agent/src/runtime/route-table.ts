import type {
  RouteAnswer,
  RouteBody,
  RouteName,
  RouteNamed,
  RouteProgress,
  RouteQuery,
} from '#shared/contracts/routes.ts';
import type { RouteHandler, RouteReply, RouteRequest } from './route.ts';

/** Answers the calls of one route as its contract says. `rest` is what its path left open, still percent-encoded. */
export type Route<Name extends RouteName> = Answer<
  RouteRequest<RouteBody<RouteNamed<Name>>, RouteProgress<RouteNamed<Name>>, RouteQuery<RouteNamed<Name>>>,
  RouteReply<RouteAnswer<RouteNamed<Name>>>
>;

export type Answer<Request = RouteRequest, Reply = RouteReply> = (
  request: Request,
  reply: Reply,
  rest: string,
) => unknown;

/** Routes under their names in the contracts; `AreaContract` tells how a name recognises its calls. */
export type RouteTable = { readonly [Name in RouteName]?: Route<Name> };

/** Makes one handler of an area's routes. The first that recognises a call answers it. */
export function createRouteTable(table: RouteTable): RouteHandler {
  const routes = Object.entries(table).map(([name, answer]) => {
    const [method, pattern = ''] = name.split(' ');
    return { method, pattern, answer: answer as Answer };
  });
  return async (request, reply) => {
    for (const { method, pattern, answer } of routes) {
      const rest = method === request.method ? match(pattern, request.url) : null;
      if (rest === null) continue;
      await answer(request, reply, rest);
      return true;
    }
    return false;
  };
}

/** What is left of the target, or null when the pattern does not recognise it. */
function match(pattern: string, url: string): string | null {
  const stem = pattern.slice(0, -1);
  if (pattern.endsWith('*')) return url.startsWith(stem) ? url.slice(stem.length) : null;
  const [path = ''] = url.split('?', 1);
  if (pattern.endsWith('?')) return path === stem ? '' : null;
  if (pattern.includes(':')) return openSegment(pattern, path);
  return url === pattern ? '' : null;
}

function openSegment(pattern: string, path: string): string | null {
  const [before = '', after = ''] = pattern.split(/:\w+/);
  const segment = path.slice(before.length, path.length - after.length);
  const isMatch = path === before + segment + after && segment !== '' && !segment.includes('/');
  return isMatch ? segment : null;
}
