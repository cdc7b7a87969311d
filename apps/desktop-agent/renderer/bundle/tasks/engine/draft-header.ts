import { surfaceState } from '../../core/surface-state.ts';

const LABEL = 'Back to editing';

/** The header of a task that tries out an agent which is still being made. */
export function showDraftHeader(): void {
  const header = surfaceState('taskHeader');
  header.patch('header-new-task', { 'aria-label': LABEL, title: LABEL });
  header.patch('header-back-label', { children: 'Editing' });
}
