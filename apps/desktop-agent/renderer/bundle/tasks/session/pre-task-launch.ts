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

/** A reset ends every launch but the one that asked for it. */
export function releaseForeignPreTaskLaunch(
  session: TaskSessionState,
  lease: LaunchLease | null = null,
): boolean {
  const held = session.snapshot().preTaskLaunchLease;
  if (!held || held === lease) return false;
  session.patch({ preTaskLaunchLease: null });
  return true;
}
