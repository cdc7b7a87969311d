import type { InspectedWorkflow } from '../../contracts/workflows/library.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';

/** Draws the Automations page. Its document has no tasks, so whatever runs or records is left to the window. */
export async function showAutomationsPage(page: PageParts): Promise<void> {
  const host = window.orvanBrowser;
  const info = await host?.getAppInfo?.().catch(() => null);
  const record = () => host?.internalAction?.({ type: 'record-workflow' });
  inspector(page);
  feature('workflows').show({
    confirm: (question) => page.dialogs.confirmOrvanAction(question),
    run: ({ id }) => page.workflows.runComposedWorkflow(id),
    record: info?.workflowRecordingEnabled ? record : undefined,
    openPublishing: () => page.settings.openHostedAccount('community'),
    request: () =>
      page.settings.openHelpAndSupport({
        type: 'feature',
        description: "I'd like to request support for this automation: ",
      }),
  });
}

/** Shows the plan of the task on screen, from where it can be made an automation. */
export function openTaskPlanInspector(page: PageParts): void {
  const stages = page.taskView.shownPlanSteps();
  if (stages.length === 0) return;
  const { currentTaskCommand: command } = page.stores.task.snapshot();
  const plan: InspectedWorkflow = {
    source: 'task_plan',
    name: command.trim() || 'Current task',
    command,
    stages,
  };
  inspector(page).open(plan);
}

function inspector(page: PageParts) {
  const own = feature('workflowInspector');
  own.configure({
    run: (draft) => page.workflows.launchSavedWorkflow(draft),
    onSaved: () => Promise.all([feature('workflows').refresh(), page.promotedWorkflows.refresh()]),
  });
  return own;
}
