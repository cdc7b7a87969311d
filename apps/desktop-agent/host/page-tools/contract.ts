import type { DevToolsContexts } from './devtools-context.ts';

export type PageTools = Pick<DevToolsContexts, 'collectDevToolsContext'>;

export { TOOL_PAGE, writeToolPage } from './tool-pages.ts';
