export { siteMcpConnectionId } from './directory.ts';
export { resolveWellKnownApiConnection } from './github/rest-api.ts';
export type {
  GoogleProviderAccess,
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
export type * from './types.ts';
