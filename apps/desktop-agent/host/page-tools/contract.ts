import type { DevToolsContexts } from './devtools-context.ts';

export type PageTools = Pick<DevToolsContexts, 'collectDevToolsContext'>;

export { askForSecret } from './secret-prompt.ts';
export { TOOL_PAGE, writeToolPage } from './tool-pages.ts';
