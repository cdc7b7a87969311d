/** Tells of approvals that became void before anybody used them: their page has closed or moved on. */
const listeners = new Set<(mcpApproval: string) => void>();

export function tellVoidApproval(mcpApproval: string): void {
  for (const listener of listeners) listener(mcpApproval);
}

export function onVoidApproval(listener: (mcpApproval: string) => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}
