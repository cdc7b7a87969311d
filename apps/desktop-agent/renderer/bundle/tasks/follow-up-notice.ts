import type { TaskComposerFeature } from '../../contracts/tasks/composer/task-composer.ts';
import { messagePlaceholder } from '../../page/turns/message-placeholder.ts';
import { surfaceState } from '../core/surface-state.ts';

export const taskComposer: TaskComposerFeature = {
  renderFollowUp({ phase, count = 0 }) {
    const { placeholder, status } = phase === 'queued' ? queued(count) : running(count);
    surfaceState('taskComposer').patch('command', { placeholder });
    return { status };
  },
};

function queued(count: number) {
  if (count === 1) return { placeholder: 'Follow-up queued — it will run next', status: 'Follow-up queued' };
  const text = `${count} follow-ups queued`;
  return { placeholder: text, status: text };
}

function running(count: number) {
  const waiting = `${count} ${count === 1 ? 'follow-up' : 'follow-ups'} queued`;
  return {
    placeholder: count === 0 ? messagePlaceholder() : waiting,
    status: 'Running queued follow-up',
  };
}
