import { useLayoutEffect } from 'preact/hooks';
import { type JsonRecord, membersOf } from '#shared/checks.ts';

/** One turn of a task, and the page that it works on. */
export interface ProgressOwner {
  readonly taskId: string;
  readonly turnId: string;
  readonly viewId?: string | null;
}

export function ownerKey(owner: ProgressOwner | undefined): string {
  return owner ? [owner.taskId, owner.turnId, owner.viewId].join('\0') : '';
}

/** Hears how the agent gets on with the owner's page, and with no other. */
export function useExecutionProgress(
  owner: ProgressOwner | undefined,
  listener: (progress: JsonRecord, surfaceId: string) => void,
): void {
  useLayoutEffect(() => {
    if (!owner?.taskId || !owner.turnId) return undefined;
    return window.orvanBrowser?.onExecution?.(({ taskId, turnId, id: viewId, progress, surfaceId }) => {
      if (ownerKey({ taskId, turnId, viewId }) === ownerKey(owner)) listener(membersOf(progress), surfaceId);
    });
  }, [ownerKey(owner)]);
}
