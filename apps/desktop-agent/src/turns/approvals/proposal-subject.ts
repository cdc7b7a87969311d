import { isRecord, listOf, textOf } from '#shared/checks.ts';
import type { PermissionRequest, TaskExecution } from '#shared/turns/execution.ts';
import type { ApprovalPreview, ProposalSubject } from '#shared/turns/proposal.ts';
import { actionDefinition } from '../../planner/action-catalog.ts';

/** Signs that turn the letters after them around, so that a file `invoice…fdp.sh` reads as `invoicehs.pdf`. */
const DIRECTION_MARKS = /[\u202a-\u202e\u2066-\u2069]/g;

export const inTrueOrder = (text: string): string => text.replace(DIRECTION_MARKS, '');

/** The values that are sent, as whoever gets them reads them letter by letter. */
export function valuesInTrueOrder(preview: ApprovalPreview): ApprovalPreview {
  if (!preview.fields) return preview;
  const fields = listOf(preview.fields)
    .filter(isRecord)
    .map((field) => ({
      ...field,
      label: inTrueOrder(textOf(field.label)),
      value: inTrueOrder(textOf(field.value)),
    }));
  return { ...preview, fields };
}

/** What a step does, where and to whom: as its executor says it, else as far as the permission tells. */
export function proposalSubject({ subject }: TaskExecution, permission: PermissionRequest): ProposalSubject {
  if (subject) {
    const { what, where, toWhom } = subject;
    return { what: inTrueOrder(what), where: inTrueOrder(where), toWhom: toWhom.map(inTrueOrder) };
  }
  const { action, domain } = permission;
  return {
    what: actionDefinition(action)?.title ?? 'Make a change',
    where: domain === 'local' ? 'On this computer' : domain,
    toWhom: [],
  };
}
