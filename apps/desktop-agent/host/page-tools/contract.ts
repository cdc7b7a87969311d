import type { DevToolsContexts } from './devtools-context.ts';

export type PageTools = Pick<DevToolsContexts, 'collectDevToolsContext'>;
