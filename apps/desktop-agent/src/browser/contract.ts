export type * from './browser-automation.ts';
export { browserPreparationProgress, sendBrowserExecution } from './execution/progress.ts';
export { currentBrowserExecutionOwner, withBrowserExecutionOwner } from './execution-owner.ts';
export { type BrowserPageIdentity, createBrowserPageLease } from './locks/coordinator.ts';
export type { BrowserTargetBinding } from './locks/target-binding.ts';
export { acquireNativeBrowserRenderLease } from './native/render-lease.ts';
export { readBrowserContext } from './safety/bounded-read.ts';
export { assertBrowserPageUnprotected } from './safety/page-safety.ts';
export type * from './types.ts';
