export type { GoogleProviderAccess, UncleanedToolResult } from './neighbours.ts';
export type * from './types.ts';
