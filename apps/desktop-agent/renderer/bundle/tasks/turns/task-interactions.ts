import type {
  InlineApproval,
  InlineApprovalOptions,
  TaskInlineApprovalFeature,
} from '../../../contracts/tasks/conversation/task-inline-approval.ts';
import type {
  PendingInlineApproval,
  PublishedApproval,
  TaskInteractionSources,
  TaskInteractions,
} from '../../../contracts/tasks/conversation/task-interaction.ts';
import type { TaskInteractionOwner } from '../../../contracts/tasks/conversation/task-output.ts';
import { registry } from '../../core/registry.ts';
import { approvalDrafts } from './approval/approval-drafts.ts';

/**
 * What a task waits for from its user. Each task counts an epoch, which moves on when its questions are ended, so
 * that a step that waited finds out whether it still speaks for the task.
 */
export function createTaskInteractions(
  sources: TaskInteractionSources,
  card: TaskInlineApprovalFeature,
): TaskInteractions {
  const currentTaskId = () => sources.getCurrentTaskId() ?? '';
  const sessionOf = (taskId: string) => sources.getTaskTabs().session(taskId);
  const epochOf = (taskId: string) => sessionOf(taskId)?.interactionEpoch ?? 0;
  const pendingOf = (taskId: string) => sessionOf(taskId)?.inlineApproval ?? null;
  const isCurrent = ({ taskId, epoch }: TaskInteractionOwner) =>
    taskId === currentTaskId() && epoch === epochOf(taskId);

  /** The task whose question the card shows, or showed last. */
  let cardTaskId = '';
  let shown: PendingInlineApproval | null = null;

  function captureTaskInteraction(taskId: string | null = currentTaskId()): TaskInteractionOwner {
    return { taskId: taskId ?? '', epoch: epochOf(taskId ?? '') };
  }

  /** Tells the other windows what a task asks. They do without what this one cannot tell them. */
  function publish(taskId: string, interaction: PublishedApproval | null): void {
    if (taskId) sources.publishTaskInteraction?.(taskId, interaction)?.catch(() => undefined);
  }

  function hideCard(): void {
    shown = null;
    card.close();
    sources.getApp()?.classList.remove('is-inline-approval');
  }

  function endApproval(approved: boolean, taskId: string): void {
    const session = sessionOf(taskId);
    const pending = pendingOf(taskId);
    if (session) session.inlineApproval = null;
    publish(taskId, null);
    if (taskId === currentTaskId()) hideCard();
    pending?.resolve(approved);
  }

  /** Settles an approval with the card's answer, unless it has ended without that. */
  function settle(approval: PendingInlineApproval, approved: boolean): void {
    const { taskId } = approval.owner;
    if (pendingOf(taskId) === approval) endApproval(approved && isCurrent(approval.owner), taskId);
  }

  /** Lets the user go another way: the opener resumes from there, so this step itself is declined. */
  function redirect(approval: PendingInlineApproval, proceed: () => void): void {
    if (pendingOf(approval.owner.taskId) !== approval || !isCurrent(approval.owner)) return;
    proceed();
    settle(approval, false);
  }

  function showCard(approval: InlineApproval): void {
    cardTaskId = currentTaskId();
    shown = null;
    showWaiting();
    card.open(approval);
  }

  function showWaiting(): void {
    sources.getApp()?.classList.add('is-inline-approval');
    sources.setTaskState('Waiting for approval', 'is-needs-input');
    sources.getStatusEl().textContent = 'Approval required';
  }

  function showPending(approval: PendingInlineApproval): void {
    // A task that is shown again keeps its card, with whatever the user is changing in it.
    if (approval === shown) {
      showWaiting();
      return;
    }
    const { onEdit, onAlternate, ...options } = approval.options;
    showCard({
      ...options,
      id: approval.id,
      onConfirm: () => settle(approval, true),
      onCancel: () => redirect(approval, () => options.onRefuse?.()),
      ...(onEdit && { onEdit: (values) => redirect(approval, () => onEdit(values)) }),
      ...(onAlternate && { onAlternate: () => redirect(approval, onAlternate) }),
    });
    shown = approval;
  }

  const interactions: TaskInteractions = {
    captureTaskInteraction,
    isCurrentTaskInteraction: isCurrent,
    isTaskInteractionCurrent: ({ taskId, epoch }) =>
      sources.getTaskTabs().get(taskId) !== undefined && epoch === epochOf(taskId),

    clearTaskInteractions({
      taskId: given,
      preserveAgentPreferences = false,
      preserveTaskInteractions = false,
    } = {}) {
      const taskId = given ?? currentTaskId();
      const isOnScreen = taskId === currentTaskId();
      if (!preserveTaskInteractions) {
        const session = sessionOf(taskId);
        // First of all, so that whoever wakes up below knows that the task has moved on.
        if (session) session.interactionEpoch += 1;
        registry.getFeature('taskInput')?.close(taskId);
        if (isOnScreen) sources.syncTaskInputPresentation();
      }
      if (isOnScreen) {
        registry.getFeature('jobSearchChat')?.render(null, { preservePreferences: preserveAgentPreferences });
        if (!preserveAgentPreferences) registry.getFeature('agentPreferences')?.clear();
      }
      if (preserveTaskInteractions) return;
      endApproval(false, taskId);
      sources.closeInlineJiraSetup(taskId);
    },

    openInlineTaskApproval(options) {
      const owner = captureTaskInteraction();
      endApproval(false, owner.taskId);
      const session = sessionOf(owner.taskId);
      // Without a tab there is no place in which anybody could answer.
      if (!session) return Promise.resolve(false);

      const { promise, resolve } = Promise.withResolvers<boolean>();
      const approval = { id: crypto.randomUUID(), owner, options, resolve };
      session.inlineApproval = approval;
      if (options.draft) approvalDrafts.set(approval.id, { values: options.draft });
      publish(owner.taskId, {
        type: 'approval',
        approvalId: approval.id,
        options: plainOptions(options),
      });
      showPending(approval);
      return promise;
    },

    closeInlineTaskApproval: (approved, taskId) => endApproval(approved, taskId ?? currentTaskId()),

    answerPublishedApproval(taskId, { approvalId, confirmed }) {
      const pending = pendingOf(taskId);
      if (!pending || pending.id !== approvalId) return false;
      if (confirmed !== true) pending.options.onRefuse?.();
      endApproval(confirmed === true, taskId);
      return true;
    },

    renderTransferredApproval(taskId, approval) {
      if (taskId !== currentTaskId()) return;
      const owner = captureTaskInteraction(taskId);
      const answer = async (confirmed: boolean) => {
        const { approvalId } = approval;
        const reply = await sources
          .submitTaskInteraction?.(taskId, { approvalId, confirmed })
          .catch(() => null);
        if (!isCurrent(owner)) return;
        if (reply?.ok) hideCard();
        // The answer did not arrive: a new card takes another one.
        else interactions.renderTransferredApproval(taskId, approval);
      };
      showCard({
        ...approval.options,
        id: approval.approvalId,
        onConfirm: () => void answer(true),
        onCancel: () => void answer(false),
      });
    },

    renderInlineTaskApproval(given) {
      const taskId = given ?? currentTaskId();
      if (taskId !== currentTaskId()) return;
      const pending = pendingOf(taskId);
      if (pending) {
        showPending(pending);
        pending.options.onShownAgain?.();
      }
      // The card of the task that was here before.
      else if (cardTaskId !== taskId) hideCard();
    },

    deactivateTaskInteractionSurface(given) {
      const taskId = given ?? currentTaskId();
      if (taskId !== currentTaskId()) return;
      if (pendingOf(taskId)) hideCard();
      sources.syncTaskInputPresentation();
      registry.getFeature('connectionWorkflow')?.renderPending(null);
    },
  };
  return Object.freeze(interactions);
}

/** A question's options without functions, which do not travel between windows. */
function plainOptions(options: InlineApprovalOptions): InlineApprovalOptions {
  return JSON.parse(JSON.stringify(options)) as InlineApprovalOptions;
}
