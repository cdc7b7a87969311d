import { render } from 'preact';
import type { TaskInlineApprovalFeature } from '../../../../contracts/tasks/conversation/task-inline-approval.ts';
import { showCard } from '../../../../page/utilities/show-card.ts';
import { flushSync } from '../../../core/flush-sync.ts';
import { InlineApprovalCard } from './inline-approval-card.tsx';

export function createTaskInlineApproval(host: HTMLElement | null): TaskInlineApprovalFeature {
  let count = 0;
  return Object.freeze({
    open(approval) {
      if (!host) return;
      const isReadingAbove = isGrowingBelowView(host);
      // A card of its own for each question: nothing that was done to the one before may stay.
      flushSync(() => render(<InlineApprovalCard key={++count} {...approval} />, host));
      // A message that was added just before scrolls into view with the next frame, and would hide the answers again.
      if (!isReadingAbove) requestAnimationFrame(() => showCard(host, approval.isBelowAnswer));
    },
    close() {
      if (host) render(null, host);
    },
  } satisfies TaskInlineApprovalFeature);
}

/** Whether an answer is written below what the person reads. Whoever reads further up keeps their place. */
function isGrowingBelowView(host: HTMLElement): boolean {
  const isGrowing = host.previousElementSibling?.querySelector('.is-live-streaming');
  return Boolean(isGrowing) && host.getBoundingClientRect().top > window.innerHeight;
}
