import { membersOf } from '#shared/checks.ts';
import { executionBrowserEvidenceUrl } from '#shared/tasks/evidence-url.ts';
import { hasUserInfo, parseWebUrl } from '#shared/web/web-url.ts';
import type { TaskTabSnapshot } from '../../../../contracts/globals/task-tabs.ts';
import type { TaskPageContext } from '../../../../contracts/tasks/conversation/task-history-menu.ts';

/** The page that a task belongs to, if any. Older tasks did not note it: there the fallback or the result tells. */
export function pageContext(item: TaskTabSnapshot, fallbackUrl = ''): TaskPageContext | null {
  for (const { url, kind } of candidates(item, fallbackUrl)) {
    const address = parseWebUrl(url);
    if (address && !hasUserInfo(address)) return { url: address.href, kind };
  }
  return null;
}

function candidates(item: TaskTabSnapshot, fallbackUrl: string): TaskPageContext[] {
  if (Object.hasOwn(item, 'browserContext')) {
    const { url = '', kind = 'page_chat' } = item.browserContext ?? {};
    return [{ url, kind }];
  }
  const execution = item.result && 'execution' in item.result ? item.result.execution : null;
  const fallback: TaskPageContext = { url: fallbackUrl, kind: 'page_chat' };
  const { needsLogin, oauthRestartRequired } = membersOf(execution);
  if (needsLogin || oauthRestartRequired) return [fallback];
  return [fallback, { url: executionBrowserEvidenceUrl(execution), kind: 'task' }];
}
