/** Finds and connects any app, in a task of its own. */
export function openConnectionAgent(): void {
  void window.orvanBrowser?.internalAction?.({ type: 'launch-agent', agentId: 'orvanta.mcp_connection' });
}
