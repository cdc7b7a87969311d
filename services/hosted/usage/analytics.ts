import { isOneOf, membersOf, textOf } from '#shared/checks.ts';
import type { RequireAccess } from '../accounts/require-access.ts';
import { accept } from '../http/replies.ts';
import type { Routes, ServiceRequest } from '../http/route.ts';

const REMEMBERED_EVENTS = 1000;

export interface AnalyticsState {
  /** How often each event was told. Nothing else is kept of them, and nothing leaves this machine. */
  readonly events: { readonly name: string; count: number }[];
  /** The latest events, so that one that comes again isn't counted again. */
  insertIds: string[];
}

export const emptyAnalytics = (): AnalyticsState => ({ events: [], insertIds: [] });

export function analyticsRoutes(state: AnalyticsState, requireAccess: RequireAccess): Routes {
  return {
    'POST /auth/v1/analytics/desktop-event': requireAccess(countEvent),
    'POST /auth/v1/analytics/lifecycle': requireAccess(({ body }) => {
      count(`lifecycle:${textOf(membersOf(body).event)}`);
      return accept({ scheduled: true });
    }),
    'POST /auth/v1/analytics/profile': requireAccess(() => accept({ scheduled: true })),
    'POST /auth/v1/analytics/*': requireAccess(({ path }) => {
      count(path.replace(/^.*\//, ''));
      return accept();
    }),
  };

  function countEvent({ body }: ServiceRequest) {
    const { event, insertId } = membersOf(body);
    const id = textOf(insertId);
    if (!isOneOf(id, state.insertIds)) {
      state.insertIds = [id, ...state.insertIds].slice(0, REMEMBERED_EVENTS);
      count(textOf(event));
    }
    return accept({ tracked: true });
  }

  function count(name: string): void {
    const event = state.events.find((known) => known.name === name);
    if (event) event.count += 1;
    else state.events.push({ name, count: 1 });
  }
}
