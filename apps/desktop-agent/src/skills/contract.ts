export type * from './agents-and-skills.ts';
export type * from './skills-for-workflows.ts';
