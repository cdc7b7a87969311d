import type { PermissionRequest, TaskExecution } from '#shared/turns/execution.ts';
import type { ProposalSubject } from '#shared/turns/proposal.ts';
import { actionDefinition } from '../../planner/action-catalog.ts';

/** What a step does, where and to whom: as its executor says it, else as far as the permission tells. */
export function proposalSubject({ subject }: TaskExecution, permission: PermissionRequest): ProposalSubject {
  if (subject) return subject;
  const { action, domain } = permission;
  return {
    what: actionDefinition(action)?.title ?? 'Make a change',
    where: domain === 'local' ? 'On this computer' : domain,
    toWhom: [],
  };
}
