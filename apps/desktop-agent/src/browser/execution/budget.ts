import { isIntegerWithin } from '#shared/checks.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';

const DEFAULT_ACTION_LIMIT = 24;
const HIGHEST_ACTION_LIMIT = 64;

/** How many actions a browser task may take. Only the environment sets it: no planner, service or page. */
export function browserExecutionActionLimit(env: EnvironmentVariables = process.env): number {
  const limit = Number(env.ORVAN_BROWSER_MAX_ACTIONS);
  return isIntegerWithin(limit, 1, HIGHEST_ACTION_LIMIT) ? limit : DEFAULT_ACTION_LIMIT;
}

/** How far a task that only collects may go beyond it. A limit that somebody has set holds for every task. */
export function browserCollectionActionLimit(env: EnvironmentVariables = process.env): number {
  return env.ORVAN_BROWSER_MAX_ACTIONS === undefined
    ? HIGHEST_ACTION_LIMIT
    : browserExecutionActionLimit(env);
}
