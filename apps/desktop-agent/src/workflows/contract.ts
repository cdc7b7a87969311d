export type * from './saved-workflows.ts';
