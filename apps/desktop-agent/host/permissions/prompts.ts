import { randomBytes } from 'node:crypto';

import type { PermissionQuestion } from '#shared/permissions/contract.ts';
import { type PromptDecision, permissionDecision } from '#shared/permissions/decisions.ts';
import { createSequence, type Sequence } from '#shared/sequence.ts';
import type { ShellWindow } from '#shell/types/index.ts';
import type { HostEvents } from '../bridge/host-events.ts';
import type { Tab } from '../tabs/contract.ts';
import { type GetContext, watchDocument } from './page-context.ts';

const CHANNEL = 'orvan-browser:notification-permission-request';

export interface PromptRequest
  extends Pick<PermissionQuestion, 'origin' | 'permission' | 'label' | 'description' | 'filePath'> {
  readonly isMainFrame: boolean | undefined;
  /** Asks in place of the usual question. */
  readonly consent?: DisplayConsent;
}

/** Asks the person on behalf of a page. Never fails: whatever goes wrong is `default`. */
export type Prompt = (tab: Tab, request: PromptRequest) => Promise<PromptDecision>;

/** The picker of what to share. Choosing a source is the consent. */
export type DisplayConsent = (
  request: Pick<PromptRequest, 'origin'> & { readonly window: ShellWindow; readonly signal: AbortSignal },
) => Promise<'granted' | 'default'>;

/** The queue of consent questions: one at a time in each window, and only for the tab that it shows. */
export function createSitePermissionPrompt(parts: {
  readonly getContext: GetContext;
  readonly events: Pick<HostEvents, 'pushToWindow'>;
}) {
  const { getContext, events } = parts;
  const queues = new WeakMap<ShellWindow, Sequence>();
  const shown = new Map<unknown, (decision: PromptDecision) => void>();

  const request: Prompt = async (tab, asked) => {
    const window = getContext(tab)?.owner;
    if (!window) return 'default';
    using document = watchDocument(tab, asked.isMainFrame);
    const inTurn = queues.get(window) ?? createSequence();
    queues.set(window, inTurn);
    return await inTurn(() => takeTurn(tab, window, asked, document.signal)).catch(() => 'default' as const);
  };

  async function takeTurn(
    tab: Tab,
    window: ShellWindow,
    asked: PromptRequest,
    signal: AbortSignal,
  ): Promise<PromptDecision> {
    const context = getContext(tab);
    // The person may have gone on to another site while the question waited.
    if (signal.aborted || !context?.active || context.owner !== window) return 'default';
    const { isMainFrame: _, consent, ...question } = asked;
    if (consent) return consent({ origin: asked.origin, window, signal });
    const embeddingOrigin = asked.origin === context.top ? '' : context.top;
    return promptForRendererSitePermission(window, { ...question, embeddingOrigin, tabId: tab.id }, signal);
  }

  async function promptForRendererSitePermission(
    window: ShellWindow,
    question: Omit<PermissionQuestion, 'requestId'>,
    signal: AbortSignal,
  ): Promise<PromptDecision> {
    const requestId = `site-${Date.now().toString(36)}-${randomBytes(4).toString('hex')}`;
    const answer = Promise.withResolvers<PromptDecision>();
    function cancel(): void {
      answer.resolve('default');
      if (!window.state.closed) events.pushToWindow(window, CHANNEL, { requestId, cancelled: true });
    }

    shown.set(requestId, answer.resolve);
    signal.addEventListener('abort', cancel);
    const offs = [
      window.page.on('crashed', cancel),
      // A window's page that is loaded anew knows nothing of the question.
      window.page.on('committed', ({ mainFrame }) => mainFrame && cancel()),
    ];
    try {
      events.pushToWindow(window, CHANNEL, { ...question, requestId });
      return await answer.promise;
    } finally {
      shown.delete(requestId);
      signal.removeEventListener('abort', cancel);
      for (const off of offs) off();
    }
  }

  /** Answers a question. False for one that is not open. */
  function respond(requestId: unknown, decision: string): boolean {
    shown.get(requestId)?.(decision === 'once' ? decision : permissionDecision(decision));
    return shown.delete(requestId);
  }

  return Object.freeze({ request, respond });
}
