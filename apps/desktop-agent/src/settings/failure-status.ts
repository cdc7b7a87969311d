import { isIntegerWithin } from '#shared/checks.ts';
import { failureFacts } from '#shared/coded-error.ts';

/** The HTTP error status that a failure carries, else the route's own. */
export function failureStatus(error: unknown, fallback: number): number {
  const { status } = failureFacts(error);
  return isIntegerWithin(status, 400, 599) ? status : fallback;
}
