import type { TaskSessionState, TaskViewHandles } from '../../../contracts/tasks/task-session.ts';

export function createTaskViewHandles(
  page: Document,
  status: TaskViewHandles['statusEl'] = { textContent: '' },
): TaskViewHandles {
  return Object.freeze({
    app: page.querySelector<HTMLElement>('.app'),
    browserAddress: page.querySelector<HTMLInputElement>('#browser-address'),
    browserPanel: page.querySelector<HTMLElement>('#browser-panel'),
    browserPanelTitle: page.querySelector<HTMLElement>('#browser-panel-title'),
    messages: page.querySelector<HTMLElement>('#messages'),
    startInput: page.querySelector<HTMLTextAreaElement>('#start-command'),
    statusEl: status,
    taskTitle: page.querySelector<HTMLElement>('#task-title'),
  });
}

export function bindDraftPresentation({
  state,
  app,
}: {
  state: TaskSessionState;
  app: Element | null;
}): () => void {
  const show = () => app?.classList.toggle('is-task-draft', state.snapshot().draftOpen);
  show();
  return state.subscribe(show);
}
