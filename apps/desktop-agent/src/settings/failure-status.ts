import { isIntegerWithin } from '#shared/checks.ts';

/** The HTTP error status that a failure carries, else the route's own. */
export function failureStatus(error: unknown, fallback: number): number {
  const { statusCode, status = statusCode } = Object(error);
  return isIntegerWithin(status, 400, 599) ? status : fallback;
}
