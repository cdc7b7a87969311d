import type { OwnDeed } from '#shared/turns/proposal.ts';

/**
 * Whether a page has taken note of a press that was refused. Then it sends that with the next thing that is saved.
 * `taken_back`: what was typed last is gone from it. `unsaved` names what else it shows as done although its site never got it.
 */
export type PageAfterRefusal =
  'unchanged' | 'taken_back' | 'loaded_anew' | 'has_noted' | { readonly unsaved: string };

type Listener<Answer> = (mcpApproval: string, ownDeed: OwnDeed | null) => Answer;

function createNews<Answer>() {
  const listeners = new Set<Listener<Answer>>();
  return {
    tell: (mcpApproval: string, ownDeed: OwnDeed | null = null): Answer[] =>
      [...listeners].map((listener) => listener(mcpApproval, ownDeed)),
    on(listener: Listener<Answer>): () => void {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}

/** Tells of approvals that became void before anybody used them: their page has closed or moved on. */
export const { tell: tellVoidApproval, on: onVoidApproval } = createNews<void>();

const refusals = createNews<Promise<PageAfterRefusal | null>>();
export const onRefusedApproval = refusals.on;

/** Has undone what a refused step has left on its page, as far as that can be. Null where nothing waited there. */
export async function undoRefusedApproval(mcpApproval: string): Promise<PageAfterRefusal | null> {
  const pages = await Promise.all(refusals.tell(mcpApproval));
  return pages.find(Boolean) ?? null;
}
