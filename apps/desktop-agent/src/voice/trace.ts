import { AUTO_BROWSE_TRACE_HEADER } from '#shared/voice/auto-browse.ts';
import type { RouteRequest } from '../runtime/route.ts';
import { runtimeLog } from '../runtime/runtime-log.ts';

/** Writes a step of an Auto Browse session into the log. */
export type Trace = (event: string, details?: object) => void;

const LONGEST_ID = 96;

/**
 * What writes the steps of a call's session. Calls that belong to none leave no trace. Details are counts and flags,
 * never what was said.
 */
export function traceOf({ headers }: Pick<RouteRequest, 'headers'>): Trace {
  const traceId = headers[AUTO_BROWSE_TRACE_HEADER]?.slice(0, LONGEST_ID);
  if (!traceId) return () => {};
  return (event, details) => {
    runtimeLog.event({ event: `auto_browse_${event}`, traceId, ...details });
  };
}
