import type { Reason } from '../turns/reasons.ts';
import type { Declared, None } from './contracts.ts';

type Routes = Declared<'routes'>;

export type RouteVerb = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';

/** A route of the runtime as its contract names it: `GET /api/task-history/*`. */
export type RouteName = keyof Routes;

export type WellNamed = None<Exclude<RouteName, `${RouteVerb} /${string}`>>;

/** The body of every error answer. */
export interface ApiFailure {
  readonly ok: false;
  /** Fit to show. */
  readonly error: string;
  readonly code?: string;
  readonly retryable?: boolean;
  readonly authRequired?: boolean;
  readonly status?: string | number;
  readonly reason?: Reason;
}

/** A route's entry in its contract. */
export type RouteNamed<Name extends RouteName> = Routes[Name];

/** The names that its query string may hold. */
export type RouteQuery<Route> = Route extends { query: infer Name extends string } ? Name : never;
export type RouteBody<Route> = Route extends { body: infer Body } ? Body : never;
export type RouteProgress<Route> = Route extends { progress: infer Progress } ? Progress : never;
export type RouteResult<Route> = Route extends { result: infer Result } ? Result : never;
/** Whatever a route may answer. */
export type RouteAnswer<Route> = RouteResult<Route> | ApiFailure;
/** What it answers when all went well. */
export type RouteSuccess<Route> = Exclude<RouteResult<Route>, { readonly ok: false }>;

/** The paths that callers may ask, by verb. */
type RouteTargets = { [Verb in RouteVerb]: string & (keyof FixedEnds[Verb] | keyof OpenEnds[Verb]) };

/** A path that some route answers. As a constraint on `Target` the same check would make the compiler crawl. */
export type KnownTarget<Verb extends RouteVerb, Target> = Target extends RouteTargets[Verb]
  ? Target
  : 'a path or query in no contract';

/** The entry of the route that a call reaches: `/api/things/7/close` is no call of `/api/things/:id`. */
export type RouteAt<Verb extends RouteVerb, Target> = Target extends keyof FixedEnds[Verb]
  ? FixedEnds[Verb][Target]
  : Target extends keyof OpenEnds[Verb]
    ? OpenEnds[Verb][Target]
    : never;

// The routes by the fixed end of their paths. The tables are made once, so that a call costs the compiler one
// look-up however many routes there are.
type FixedEnds = {
  [Verb in RouteVerb]: {
    [Name in RouteName as FixedEnd<PatternOf<Verb, Name>, RouteQuery<Routes[Name]>>]: Routes[Name];
  };
};
type OpenEnds = {
  [Verb in RouteVerb]: { [Name in RouteName as OpenEnd<PatternOf<Verb, Name>>]: Routes[Name] };
};

type PatternOf<Verb extends RouteVerb, Name> = Name extends `${Verb} ${infer Pattern}` ? Pattern : never;

type FixedEnd<Pattern, Query extends string> = Pattern extends `${infer Before}:${string}/${infer After}`
  ? WithQuery<`${Before}${string}/${After}`, Query>
  : Pattern extends `${infer Path}?`
    ? WithQuery<Path, Query>
    : Exclude<Pattern, `${string}*` | `${string}:${string}`>;

type OpenEnd<Pattern> = Pattern extends `${string}:${string}/${string}`
  ? never
  : Pattern extends `${infer Start}*` | `${infer Start}:${string}`
    ? `${Start}${string}`
    : never;

type WithQuery<Path extends string, Query extends string> = Path | `${Path}?${Query}=${string}`;

declare const madeFrom: unique symbol;

/** JSON text that remembers what it was made from, so that a route's body is still checked. */
export type JsonText<Value, Names = NamesIn<Value>> = string & { readonly [madeFrom]: [Value, Names] };

type NamesIn<Value> = Value extends unknown ? keyof Value : never;

/** A request body as JSON text. */
export function jsonText<Value extends object>(value: Value): JsonText<Value> {
  return JSON.stringify(value) as JsonText<Value>;
}
