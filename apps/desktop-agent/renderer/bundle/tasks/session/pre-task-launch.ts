import type { LaunchLease, TaskSessionState } from '../../../contracts/tasks/task-session.ts';

export function claimPreTaskLaunch(session: TaskSessionState): LaunchLease {
  const lease = Object.freeze({});
  session.patch({ preTaskLaunchLease: lease });
  return lease;
}

export function isCurrentPreTaskLaunch(
  session: TaskSessionState,
  lease: LaunchLease | null | undefined,
): boolean {
  return Boolean(lease) && session.snapshot().preTaskLaunchLease === lease;
}

export function finishPreTaskLaunch(
  session: TaskSessionState,
  lease: LaunchLease | null | undefined,
): boolean {
  if (!isCurrentPreTaskLaunch(session, lease)) return false;
  session.patch({ preTaskLaunchLease: null });
  return true;
}

/** Ends the launch that has no task yet, unless it is the one that asks for this. */
export function releaseForeignPreTaskLaunch(
  session: TaskSessionState,
  lease: LaunchLease | null = null,
): boolean {
  const held = session.snapshot().preTaskLaunchLease;
  if (!held || held === lease) return false;
  session.patch({ preTaskLaunchLease: null });
  return true;
}
