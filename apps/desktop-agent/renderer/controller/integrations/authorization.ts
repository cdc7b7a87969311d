// Where the sign-in of an MCP server is shown, and which conversation hears that it has succeeded.
import { membersOf } from '#shared/checks.ts';
import { parseWebUrl } from '#shared/web/web-url.ts';
import type {
  AuthorizationPage,
  ConversationOwner,
  ServerKey,
} from '../../contracts/integrations/connecting.ts';
import type { TaskResult } from '../../contracts/tasks/task-turn.ts';
import { onPageEvent } from '../../page/utilities/page-events.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';

export function configureAuthorization(page: PageParts): void {
  const flow = feature('mcpConnectionFlow');
  flow.configureAuthorization({
    request: (action, body, signal) =>
      action === 'connect-direct'
        ? window.OrvanApi.json('/api/mcp/connections/connect-direct', {
            method: 'POST',
            body: { endpoint: body.endpoint ?? '', origin: body.origin },
            signal,
          })
        : window.OrvanApi.json(`/api/mcp/connections/${action}`, { method: 'POST', body, signal }),
    capture: (server, attemptId) => (page.document.isInternal ? null : captureOwner(page, server, attemptId)),
    openAuthorization: (signIn) =>
      openSignIn(page, signIn, { originatingViewId: page.stores.browser.snapshot().activeBrowserViewId }),
  });

  const ended = new AbortController();
  window.addEventListener('focus', flow.refresh, ended);
  onPageEvent('mcp-refresh', flow.refresh, ended);
  const stopListening = window.orvanBrowser?.onState?.((state) => {
    if ('authorizationNavigation' in state) flow.observePage(state.id, state.authorizationNavigation);
    else if (state.oauthCallback?.ok) flow.refresh();
    // The runtime would go on waiting after a refusal, on a page that leads nowhere any more.
    else if (state.oauthCallback) flow.observePage(state.id, { phase: 'failed', failed: true });
  });
  page.lifetime.add(() => {
    ended.abort();
    stopListening?.();
    flow.dispose();
  });
}

/** Shows a provider's sign-in page. `from` is where its tab leads back to. Null when it could not be shown. */
export async function openSignIn(
  page: PageParts,
  { url, label, mode, userCode, pageId: earlierId, isStale }: AuthorizationPage,
  from: { readonly originatingTaskId?: string; readonly originatingViewId?: string | null },
): Promise<{ readonly pageId?: string } | null> {
  const host = window.orvanBrowser;
  if (mode === 'external') return (await host?.openExternalUrl?.(url))?.ok ? {} : null;
  if (page.document.isInternal) {
    const opened = await host?.openAuthorizationUrl?.(url);
    return opened?.ok ? opened : null;
  }

  const isOpen = earlierId && page.stores.browser.listedPage(earlierId);
  if (isOpen && !isStale) {
    await page.browser.openExistingBrowserPage(earlierId);
    return { pageId: earlierId };
  }
  if (isOpen) await page.browser.closeOpenBrowserPage(earlierId);
  let pageId: string | undefined;
  const isShown = await page.browser.openNewBrowserTab({
    ...from,
    url,
    // The tab covers the card that shows the code.
    title: [userCode, `${label} authorization`].filter(Boolean).join(' · '),
    preserveRequestedTabTitle: true,
    taskContext: false,
    authentication: true,
    replaceTaskPresentation: true,
    onCreated(id) {
      pageId = id;
    },
  });
  return isShown ? { pageId } : null;
}

/** The conversation beside the page on screen, as far as a sign-in concerns it. */
interface Conversation {
  read():
    | { readonly lastTurnId?: string; readonly result?: TaskResult | null; readonly browserContext?: unknown }
    | null
    | undefined;
  mark(result: TaskResult): void;
  answer(result: TaskResult): void;
}

/** Null unless that conversation's last answer asked for a sign-in at the server's site. */
function captureOwner(
  page: PageParts,
  { origin, serverId }: ServerKey,
  id: string,
): ConversationOwner | null {
  const conversation = page.browser.taskOwnsBrowserDocument()
    ? taskConversation(page)
    : askConversation(page);
  const { result, lastTurnId, browserContext } = conversation.read() ?? {};
  const { siteUrl, url } = membersOf(browserContext);
  if (!result?.execution?.needsLogin || parseWebUrl(siteUrl || url)?.origin !== origin) return null;
  conversation.mark({
    ...result,
    execution: { ...result.execution, mcpAuthorization: { id, origin, serverId } },
  });

  return {
    complete(message) {
      const now = conversation.read();
      const waiting = now?.result?.execution;
      if (now?.lastTurnId !== lastTurnId || !waiting?.needsLogin || waiting.mcpAuthorization?.id !== id)
        return false;
      const execution = {
        ...waiting,
        needsLogin: false,
        needsUserInput: true,
        recovery: null,
        nextActions: [],
        followUpSuggestions: [],
        mcpAuthorization: null,
        reason: 'provider_reconnected' as const,
        message,
      };
      conversation.answer({ ...now?.result, status: 'needs_input', assistantMessage: message, execution });
      return true;
    },
  };
}

function taskConversation({ outputs, stores: { taskTabs, task } }: PageParts): Conversation {
  const output = outputs.capture();
  return {
    read: () => (output.isAlive() ? taskTabs.get(output.taskId)?.snapshot : null),
    mark(result) {
      output.store((snapshot) => ({
        ...snapshot,
        result: {
          ...result,
          ok: result.ok === true,
          status: 'needs_input',
          execution: { ok: false, ...result.execution },
        },
      }));
      output.commitVisible(() => task.patch({ currentExecution: result.execution }));
    },
    answer: (result) => void outputs.commitResult(output, result),
  };
}

function askConversation({ askSession }: PageParts): Conversation {
  const viewId = askSession.viewId();
  const thread = () => askSession.threads.get(viewId);
  return {
    read: () => thread().task,
    mark(result) {
      const { task } = thread();
      if (task) askSession.threads.updateTurn(task, { result });
    },
    answer(result) {
      const { task, messages, startedAt } = thread();
      if (!task || !result.execution) return;
      // It tells, shows and saves an execution as the conversation's next answer.
      void feature('pageChatApproval').publishApprovedExecution(
        { task, messages, viewId, startedAt },
        result.execution,
      );
    },
  };
}
