import { expect, test } from 'vitest';

import type { ApiRequest } from '../../../contracts/globals/api.ts';
import type { TaskResult } from '../../../contracts/tasks/task-turn.ts';
import { grantPendingApproval } from '../../tasks/contract.ts';
import { approvalTurnResult } from './spoken-approval.ts';

test('a spoken yes that could not be taken yet says why, and the step goes on waiting for one', async () => {
  const note = 'Not approved yet. There is no space left on the disk.';
  const refusal = { ok: false, reason: 'approval_expired', proposal: { state: 'waits', note } };
  const apiRequest = async () => Response.json(refusal, { status: 400 });
  const execution = { reason: 'permission_required', permission: { approvalToken: 'token' } };
  const pending = { status: 'needs_input', execution } as TaskResult;

  const granted = await grantPendingApproval(apiRequest as unknown as ApiRequest, 'token');
  expect(approvalTurnResult('approve', pending, granted)).toMatchObject({
    ...pending,
    assistantMessage: note,
  });
});
