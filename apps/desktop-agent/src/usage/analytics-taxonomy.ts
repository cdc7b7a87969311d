// Says in a small closed vocabulary what a task was about. The user's words and addresses never leave through it.
import { getDomain } from 'tldts';

import { isOneOf, membersOf, textOf } from '#shared/checks.ts';
import type { DesktopProductPolicy } from '#shared/policy/desktop-product-policy.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import type { TaskAnalytics } from '../hosted/analytics/task-analytics.ts';

const ENTRY_SURFACES = [
  'assistant_dock',
  'browser_assistant',
  'browser_context',
  'home',
  'task_follow_up',
  'task_workspace',
  'voice_mode',
];

export type AnalyticsTaxonomyReader = Pick<
  TaskAnalytics,
  | 'analyticsEntrySurface'
  | 'analyticsCapability'
  | 'analyticsTaskOutcome'
  | 'analyticsReasonCategory'
  | 'analyticsTaskTarget'
>;

/**
 * Names what happens in the words of the policy's vocabulary. The policy is read at each call, for it may have
 * changed.
 */
export function createAnalyticsTaxonomy(policy: () => DesktopProductPolicy | null): AnalyticsTaxonomyReader {
  const section = () => policy()?.analyticsTaxonomy;
  const ownEntry = <Value>(entries: Readonly<Record<string, Value>> | undefined, key: string) =>
    entries && Object.hasOwn(entries, key) ? entries[key] : undefined;
  const actionEntry = (action: unknown) => ownEntry(section()?.actions, textOf(action).toLowerCase());

  function analyticsCapability(action: unknown): string {
    const name = textOf(action).toLowerCase();
    return !name || name === 'unknown' ? 'unknown' : (actionEntry(name)?.capability ?? 'other');
  }

  function analyticsTaskOutcome({ status, ok, execution }: AgentTurnResult): string {
    if (status === 'completed' && execution?.ok === true) return 'completed';
    if (status === 'needs_input' || execution?.needsUserInput === true) return 'needs_input';
    if (status === 'blocked') return 'blocked';
    return ok === true ? 'completed' : 'failed';
  }

  return {
    analyticsCapability,
    analyticsTaskOutcome,
    analyticsEntrySurface(surface) {
      const name = textOf(surface).trim().toLowerCase();
      return isOneOf(name, ENTRY_SURFACES) ? name : 'unknown';
    },
    analyticsReasonCategory(result) {
      const reason = textOf(result.execution?.reason).toLowerCase();
      if (!reason) return analyticsTaskOutcome(result) === 'completed' ? 'none' : 'unknown';
      return ownEntry(section()?.reasons, reason) ?? 'execution_failed';
    },
    analyticsTaskTarget({ activeBrowserUrl, result }) {
      const { execution, details } = result ?? {};
      const host = [
        activeBrowserUrl,
        membersOf(details).domain,
        execution?.evidenceCache?.url,
        execution?.url,
      ]
        .map(hostOf)
        .find(Boolean);
      const domain = host && getDomain(host);
      const action = execution?.action ?? 'unknown';
      const capability = analyticsCapability(action);
      const rule = section()?.domains.find(
        (one) => one.domain === host || (one.includeSubdomains && host?.endsWith(`.${one.domain}`)),
      );
      const withoutApplication = capability === 'unknown' && host ? 'other_web' : capability;
      return {
        targetApplication: rule?.application ?? actionEntry(action)?.application ?? withoutApplication,
        targetDomain: domain || 'unknown',
        targetType: domain ? 'web' : capability === 'local_workspace' ? 'native_or_local' : 'service',
      };
    },
  };
}

/** The host of an address. Empty for what names no public website. */
function hostOf(address: unknown): string {
  const text = textOf(address).trim().toLowerCase();
  if (!text || text === 'local') return '';
  const host =
    URL.parse(text.includes('://') ? text : `https://${text}`)?.hostname.replace(/^www\./, '') ?? '';
  return host === 'localhost' || /^[\d.:[\]]*$/.test(host) ? '' : host;
}
