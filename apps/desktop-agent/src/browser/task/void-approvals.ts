type Listener = (mcpApproval: string) => void;

function createNews() {
  const listeners = new Set<Listener>();
  return {
    tell(mcpApproval: string): void {
      for (const listener of listeners) listener(mcpApproval);
    },
    on(listener: Listener): () => void {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}

/** Tells of approvals that became void before anybody used them: their page has closed or moved on. */
export const { tell: tellVoidApproval, on: onVoidApproval } = createNews();

/** Tells of those that the person has refused. */
export const { tell: tellRefusedApproval, on: onRefusedApproval } = createNews();
