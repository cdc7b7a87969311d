import { render } from 'preact';
import type { TaskInlineApprovalFeature } from '../../../../contracts/tasks/conversation/task-inline-approval.ts';
import { flushSync } from '../../../core/flush-sync.ts';
import { InlineApprovalCard } from './inline-approval-card.tsx';

export function createTaskInlineApproval(host: HTMLElement | null): TaskInlineApprovalFeature {
  let count = 0;
  return Object.freeze({
    open(approval) {
      // A card of its own for each question: nothing that was done to the one before may stay.
      if (host) flushSync(() => render(<InlineApprovalCard key={++count} {...approval} />, host));
    },
    close() {
      if (host) render(null, host);
    },
  } satisfies TaskInlineApprovalFeature);
}
