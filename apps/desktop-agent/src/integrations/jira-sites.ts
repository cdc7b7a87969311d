// Which Jira Cloud site a task is addressed to.

import { type JsonRecord, membersOf, textOf, type Unread } from '#shared/checks.ts';
import type { WrittenSource } from '#shared/publishing/contract.ts';
import type { TaskInputs } from '#shared/turns/plan.ts';
import { parseSecureUrl, parseWebUrl } from '#shared/web/web-url.ts';
import type { ActionRequest } from '../turns/executors/action-executor.ts';

export function isAtlassianMcpConnection(connection: { readonly endpoint: string } | null): boolean {
  return parseSecureUrl(connection?.endpoint)?.host === 'mcp.atlassian.com';
}

/** The origin of the Jira Cloud site that an address is on, or null. */
export function jiraSiteOrigin(address: unknown): string | null {
  const url = parseSecureUrl(address);
  return url?.host.endsWith('.atlassian.net') ? url.origin : null;
}

/** The site of the task's own address, else the open one. Where a document was read is not where it is to go. */
export function requestedJiraSite(
  { task }: { readonly task?: Pick<TaskInputs, 'source' | 'url_or_query'> | null },
  activeUrl?: string | null,
): string | null {
  if (membersOf(task?.source as Unread<WrittenSource>).kind === 'document') return null;
  const destination = textOf(task?.url_or_query).trim();
  // People leave out the "https://". A text with a colon is no address for that.
  const [site] = /(?<![\w.-])[\w-]+\.atlassian\.net(?![\w.-]*\w)/i.exec(destination) ?? [];
  const named = jiraSiteOrigin(destination) ?? jiraSiteOrigin(`https://${site ?? destination}`);
  return named ?? (parseWebUrl(destination) ? null : jiraSiteOrigin(activeUrl));
}

/**
 * The site that an action of the catalog is for. Null stands for that of the saved token: an automation was made for it,
 * whichever site is open while it runs.
 */
export function jiraSiteOfAction({ parameters, turn }: Pick<ActionRequest, 'parameters' | 'turn'>) {
  return requestedJiraSite({ task: parameters }, parameters.route ? null : turn.activeBrowserUrl);
}

/** The Jira site of a task, with the `cloudId` that Atlassian's tools want. Its list of sites calls that `id`. */
export function jiraCloudSiteScope<
  Scope extends { readonly matched: boolean; readonly bindings: JsonRecord },
>(scope: Scope | null): Scope | null {
  if (!scope) return null;
  const { id, cloudId = id } = scope.bindings;
  return {
    ...scope,
    matched: scope.matched && cloudId !== undefined && (id ?? cloudId) === cloudId,
    bindings: { ...scope.bindings, ...(cloudId !== undefined && { cloudId }) },
  };
}
