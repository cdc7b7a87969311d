export { normalizeWorkflowInputSchema, normalizeWorkflowSteps } from './library/definitions.ts';
export * from './programs/program-cache.ts';
export * from './programs/scorecards.ts';
export { hasRecordedSteps } from './recording/recording-format.ts';
export type * from './saved-workflows.ts';
