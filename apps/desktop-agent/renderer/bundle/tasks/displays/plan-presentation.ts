import type { PlanStep } from '#shared/turns/result.ts';
import type { PlanPresentation, PlanPresentationSources } from '../../../contracts/tasks/task-execution.ts';

const CURRENT = ['in_progress', 'running'];

/** The plan of the task on screen, and its current step above the page that it works on. */
export function createPlanPresentation({
  app,
  browserStatus,
  surface,
  plan,
}: PlanPresentationSources): PlanPresentation {
  let shown: readonly PlanStep[] = [];

  return Object.freeze({
    steps: () => [...shown],
    render(steps: readonly PlanStep[], { status = 'completed' }: { readonly status?: string } = {}) {
      shown = Array.isArray(steps) ? [...steps] : [];
      const current = shown.find((step) => CURRENT.includes(step.status)) ?? shown.at(-1);
      if (current) {
        // A step with a name needs no general words beside it, which might say something else.
        const { title, detail = '' } = current;
        if (title) browserStatus.setText(title, detail);
        else browserStatus.setText('Executing task', detail || 'Running the next browser action.');
      }
      const isVisible = shown.length > 0 && status !== 'working';
      surface.patch('plan-count', { children: `${shown.length} ${shown.length === 1 ? 'step' : 'steps'}` });
      surface.patch('plan-view-edit', { hidden: !isVisible });
      surface.patch('plan-block', { hidden: !isVisible, open: isVisible && status === 'needs_input' });
      app?.classList.toggle('has-plan', isVisible);
      plan.render(shown);
    },
  });
}
