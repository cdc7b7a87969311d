export type * from './browser-automation.ts';
export { browserExecutionOwner, withBrowserExecutionOwner } from './execution-owner.ts';
export type * from './types.ts';
