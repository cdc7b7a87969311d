import { expect, test, vi } from 'vitest';

import type {
  ApprovalContext,
  ApprovalEntry,
} from '../../../../contracts/tasks/answers/chat-action-approval.ts';
import { createPageChatApproval } from './page-chat-approval.ts';

test('a file that was approved beside a page is known by its message, so that it can be opened there', async () => {
  const publish = vi.fn<ApprovalContext['publish']>();
  const approval = createPageChatApproval();
  approval.configureApproval({
    publish,
    isCurrent: () => true,
    historySafeResult: (result) => result ?? null,
  } as Partial<ApprovalContext> as ApprovalContext);
  const task = { id: 'chat', command: 'Make a list', privateSession: true };
  const entry = { task, messages: [], startedAt: '', viewId: 'page' } as unknown as ApprovalEntry;
  await approval.publishApprovedExecution(entry, {
    ok: true,
    message: 'Created.',
    path: '/a/list',
    bytes: 4,
  });
  expect(publish.mock.calls[0]?.[2]).toMatchObject([{ text: 'Created.', writtenFile: '/a/list' }]);
});
