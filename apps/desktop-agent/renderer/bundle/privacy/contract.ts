export { CookieAgentPanel } from './agent-settings/cookie-agent-panel.tsx';
export { getCookieControlsStore } from './agent-settings/cookie-controls-store.ts';
