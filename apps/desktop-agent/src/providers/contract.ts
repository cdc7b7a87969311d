export type { ConnectedProviders, ProviderTurn } from './connected-providers.ts';
export { siteMcpConnectionId } from './directory.ts';
export { resolveWellKnownApiConnection } from './github/rest-api.ts';
export type {
  ApiPrograms,
  ContentCall,
  ContentDocuments,
  ContentPublishing,
  GoogleProviderAccess,
  JiraProjects,
  NativeAdapters,
  ProviderCatalog,
  UncleanedToolResult,
  WordpressBlogs,
} from './neighbours.ts';
export {
  sendConnectionCallbackError,
  sendConnectionCallbackPage,
  sendConnectionCallbackResult,
} from './oauth/callback-page.ts';
export {
  connectionRequiredExecution,
  providerLoginExecution,
  providerPendingTask,
} from './tasks/records.ts';
export { providerInputChoices } from './tasks/sequence/input-choices.ts';
export { dataOfEntry, isErrorEntry } from './tasks/tools/results.ts';
export {
  contentSourceImages,
  prepareProviderSource,
  providerSourceIsCurrent,
} from './tasks/tools/source-bindings.ts';
export type { PlannerFeedback, ProviderSequenceCheckpoint } from './tasks/types.ts';
export type * from './types.ts';
