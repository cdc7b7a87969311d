import type { RuntimeArea } from '../area.ts';
import { createCookieRouteHandler } from './cookie-routes.ts';

export function create(): RuntimeArea {
  return { routes: [{ step: 18, name: 'cookies', create: createCookieRouteHandler }] };
}
