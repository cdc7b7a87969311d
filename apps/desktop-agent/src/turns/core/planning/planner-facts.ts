import type { ConnectedApp } from '#shared/ai/facts/told.ts';
import type { OpenTabFact } from '#shared/processes/messages.ts';
import { withoutSecrets } from '#shared/secrets/secret-members.ts';
import { shownPageUrl } from '#shared/web/page-context-url.ts';
import { parseWebUrl } from '#shared/web/web-url.ts';
import { hasFailedToLoad } from '../../../browser/contract.ts';
import type { ConversationPlanFacts } from '../../../hosted/ai/operations/conversation-plan.ts';
import type { BrowserRuntime } from '../../../runtime/browser-runtimes.ts';
import { toldPendingTask } from '../../conversation/waiting-tasks.ts';
import type { AgentTurnOptions } from '../types.ts';

const NOT_LOADED = 'This page could not be loaded';

/** What the planner is told of a turn. */
export function plannerFacts(
  turn: AgentTurnOptions,
  mcpConnections: readonly ConnectedApp[],
  openTabs: readonly OpenTabFact[],
): ConversationPlanFacts {
  const attachments = turn.conversationAttachments.slice(0, 4);
  const isUnread = turn.activeBrowserPage !== null && hasFailedToLoad(turn.activeBrowserPage);
  return {
    message: turn.message,
    pendingTask: toldPendingTask(turn.pendingTask, turn.waiting),
    // A title of the browser's own hides that there is no page to work with.
    openTabs: isUnread ? openTabs.map((tab) => (tab.active ? { ...tab, title: NOT_LOADED } : tab)) : openTabs,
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

const ANSWER_TIMEOUT_MS = 2000;

/** The tabs as the person sees them, which only the host knows. Without one, the pages that the runtime has. */
export async function readOpenTabs(
  browserRuntime: BrowserRuntime | null,
  activeUrl: string | null,
): Promise<readonly OpenTabFact[]> {
  const host = browserRuntime?.privateSession ? null : browserRuntime?.host;
  const ask = () => host?.request('orvan-browser:open-tabs', {}, ANSWER_TIMEOUT_MS).catch(() => null);
  const listed = host?.present ? (await ask())?.tabs : null;
  const tabs: readonly Omit<OpenTabFact, 'active'>[] =
    listed?.map((tab, index) => ({ ...tab, place: index + 1 })) ??
    (browserRuntime?.context.pages() ?? []).map((page) => ({ title: '', url: shownPageUrl(page.url()) }));
  const isListed = !activeUrl || tabs.some(({ url }) => url === activeUrl);
  return (
    (isListed ? tabs : [{ title: '', url: activeUrl }, ...tabs])
      // Of the files on this machine only the one on screen can be meant.
      .filter(({ url }) => parseWebUrl(url) || url === activeUrl)
      .map(({ title, url, place }) => ({ title, url, active: url === activeUrl, ...(place && { place }) }))
  );
}
