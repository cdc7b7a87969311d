export { recordSteps } from './beside-tasks/teaching.ts';
export { openInItsSpace } from './chrome/closed-tabs.ts';
export { countChoices } from './pages/page-steps.ts';
