import type { KnownAgentId } from '#shared/catalog/known-ids.ts';

/** Finds and connects any app, in a task of its own. */
export function openConnectionAgent(): void {
  void window.orvanBrowser?.internalAction?.({
    type: 'launch-agent',
    agentId: 'orvanta.mcp_connection' satisfies KnownAgentId,
  });
}

/** Opens the connection agent for an app that is chosen already. */
export function connectApp(provider: string): void {
  void window.orvanBrowser?.internalAction?.({ type: 'connect-app', provider });
}
