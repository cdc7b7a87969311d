export type * from './browser-automation.ts';
export { createPageTraffic, type PageTraffic } from './evidence/page-traffic.ts';
export { isAuthenticationPageUrl, isPlainlySignInUrl } from './evidence/sign-in-addresses.ts';
export { asksToSignIn } from './evidence/sign-in-forms.ts';
export { browserPreparationProgress, sendBrowserExecution } from './execution/progress.ts';
export { currentBrowserExecutionOwner, withBrowserExecutionOwner } from './execution-owner.ts';
export { type BrowserPageIdentity, createBrowserPageLease } from './locks/coordinator.ts';
export { type BrowserTargetBinding, hasFailedToLoad } from './locks/target-binding.ts';
export { untilChosen } from './native/choosing.ts';
export { findPageOfTask, resolveNativeBrowserPage } from './native/page-targets.ts';
export { acquireNativeBrowserRenderLease, whileRendering } from './native/render-lease.ts';
export {
  browserStepTarget,
  firstVisibleSemanticLocator,
  readBrowserFieldValue,
} from './plans/action-contract.ts';
export * from './plans/plan-policy.ts';
export { answerAskPage, askPageDisplayAnswer } from './reading/ask-page.ts';
export type { CapturePage, SourceDocument } from './reading/page-source.ts';
export { pauseUnlessCancelled, readBrowserContext } from './safety/bounded-read.ts';
export { assertBrowserPageUnprotected } from './safety/page-safety.ts';
export { setTicked } from './session/tick.ts';
export { type RunPlanStep, type StepDone, StepRefused, type StepStage } from './steps/plan-steps.ts';
export { notOpened, openAddress } from './steps/task-pages.ts';
export { losesWriting } from './targets/field-state.in-page.ts';
export { fillBeside, takeKeys } from './targets/own-place.in-page.ts';
export { leaveUnasked } from './task/forms.in-page.ts';
export { holdsOwnWords, keepingPlace, leaveDocument, taskInputsOn, watchWriting } from './task/own-words.ts';
export type * from './types.ts';
