import type { DevToolsContexts } from './devtools-context.ts';

export type PageTools = Pick<DevToolsContexts, 'collectDevToolsContext'>;

export { createOverlayViews, type OverlayParts } from './overlays/overlay-views.ts';
export { TOOL_PAGE, type ToolPage, tellMoved, writeToolPage } from './tool-pages.ts';
