import { createEpoch } from '#shared/epoch.ts';
import type { PageView } from '#shell/types/index.ts';
import type { PasswordPrompt } from './prompt/password-prompt.ts';

type FlowKind = 'fill' | 'save';

/** The conversations with the person about passwords. There is one at a time, and whatever is newer ends it. */
export function createFlows(prompt: Pick<PasswordPrompt, 'close'>) {
  const epoch = createEpoch();
  let latest: { readonly kind: FlowKind; readonly page: PageView } | undefined;

  return Object.freeze({
    /** Starts one, and returns whether it may still go on: to be asked after every wait. */
    begin(kind: FlowKind, page: PageView): () => boolean {
      latest = { kind, page };
      prompt.close();
      return epoch.begin();
    },
    watch: epoch.watch,
    /** Ends the latest one if it is of this page and kind. */
    end({ page, kind }: { readonly page?: PageView; readonly kind?: FlowKind } = {}): void {
      if ((page && page !== latest?.page) || (kind && kind !== latest?.kind)) return;
      epoch.begin();
      prompt.close();
    },
  });
}

export type Flows = ReturnType<typeof createFlows>;
