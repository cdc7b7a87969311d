import { withoutSecrets } from '#shared/secrets/secret-members.ts';
import { shownPageUrl } from '#shared/web/page-context-url.ts';
import { parseWebUrl } from '#shared/web/web-url.ts';
import type { ConversationPlanFacts } from '../../../hosted/ai/operations/conversation-plan.ts';
import type { ConnectedApp } from '../../../planner/connections/match-connection.ts';
import type { BrowserRuntime } from '../../../runtime/browser-runtimes.ts';
import type { AgentTurnOptions } from '../types.ts';

/** What the planner is told of a turn. */
export function plannerFacts(
  runtime: BrowserRuntime | null,
  turn: AgentTurnOptions,
  mcpConnections: readonly ConnectedApp[],
): ConversationPlanFacts {
  const attachments = turn.conversationAttachments.slice(0, 4);
  return {
    message: turn.message,
    pendingTask: turn.pendingTask,
    openTabs: openTabs(runtime, turn.activeBrowserUrl),
    currentUrl: turn.activeBrowserUrl,
    activePageContext: turn.activePageContext,
    savedApps: turn.savedApps,
    savedWorkflows: withoutSecrets(turn.savedWorkflows),
    apiConnections: turn.apiConnections,
    mcpConnections,
    responseMode: turn.responseMode,
    ...(turn.screenContext && { screenContext: turn.screenContext }),
    ...(attachments.length > 0 && {
      availableAttachments: attachments.map(({ filename, mimeType }) => ({
        filename: filename.slice(0, 160),
        mimeType: mimeType.slice(0, 160),
      })),
    }),
  };
}

function openTabs(runtime: BrowserRuntime | null, activeUrl: string | null) {
  const urls = (runtime?.context.pages() ?? []).map((page) => shownPageUrl(page.url()));
  const known = activeUrl && !urls.includes(activeUrl) ? [activeUrl, ...urls] : urls;
  return (
    known
      // Of the files on this machine only the one on screen can be meant.
      .filter((url) => parseWebUrl(url) || url === activeUrl)
      .map((url) => ({ url, active: url === activeUrl }))
  );
}
