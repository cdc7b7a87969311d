import type { RouteRequest } from './route.ts';

/** The name in a target. What cannot be decoded names nothing that exists. */
export function decodeTarget(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return '';
  }
}

export function queryOf({ url }: Pick<RouteRequest, 'url'>): URLSearchParams {
  const [, query = ''] = url.split(/\?(.*)/s);
  return new URLSearchParams(query);
}
