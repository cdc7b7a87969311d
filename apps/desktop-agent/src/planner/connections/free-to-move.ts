import type { ConnectedApp } from '#shared/ai/facts/told.ts';
import { textOf } from '#shared/checks.ts';
import { providerIdentity } from '#shared/policy/execution-policy.ts';
import type { PlannedTask } from '#shared/turns/plan.ts';
import { withoutApp } from '../retained-task.ts';
import { matchingConnectedMcp } from './match-connection.ts';

/**
 * A waiting task as the person has changed it. When they want it done where no app is connected, the app that it waited
 * for no longer holds it: it may be done on a website.
 */
export function freeToMove(
  task: PlannedTask,
  waiting: PlannedTask | null,
  connections: readonly ConnectedApp[],
): PlannedTask {
  const service = textOf(task.service);
  const before = providerIdentity(textOf(waiting?.service));
  const now = providerIdentity(service);
  // An app may also be called by its address.
  const isSame = before.includes(now) || now.includes(before);
  return isSame || matchingConnectedMcp(connections, { service }) ? task : withoutApp(task);
}
