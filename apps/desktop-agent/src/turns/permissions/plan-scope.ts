import type { ReplyForms } from '#shared/ai/replies/forms.ts';
import type { BrowserPlanStep, SandboxBrowserPlan } from '#shared/browser/plan.ts';
import { listOf, membersOf, textOf, type Unread } from '#shared/checks.ts';
import { plainHostname } from '#shared/web/web-url.ts';
import { shortDigest } from './permission-key.ts';

type DocumentEdit = ReplyForms['planGoogleDocEdits']['data']['edits'][number];
type ScopedStep = BrowserPlanStep & DocumentEdit & { readonly html?: string; readonly asset_sha256?: string };
type ScopedPlan = Pick<SandboxBrowserPlan, 'goal' | 'page_url'> & {
  readonly taskFacts?: unknown;
  readonly steps: readonly unknown[];
};

/** The scope of a browser plan: leave for it covers these very steps with these very values. */
export function permissionScopeForPlan(plan: unknown): string {
  const { taskFacts, goal, page_url, steps } = membersOf(plan as Unread<ScopedPlan>);
  const approved = {
    ...(taskFacts ? { taskFacts } : {}),
    goal: textOf(goal).trim(),
    pageUrl: textOf(page_url).trim() || null,
    steps: listOf(steps).map(stepScope),
  };
  return shortDigest(JSON.stringify(approved));
}

/** What tells one step from another. The order of the members is part of the digest. */
function stepScope(value: unknown) {
  const step = membersOf(value as Unread<ScopedStep>);
  return {
    op: step.op || null,
    url: step.url || null,
    text: step.text || null,
    label: step.label || null,
    placeholder: step.placeholder || null,
    value: step.value || null,
    key: step.key || null,
    selector: step.selector || null,
    milliseconds: step.milliseconds || null,
    editType: step.edit_type || null,
    findText: step.find_text || null,
    html: step.html || null,
    assetSha256: step.asset_sha256 || null,
    replaceAll: step.replace_all ?? null,
    purpose: step.purpose || null,
  };
}

/** The domain of a permission: the host that a step acts on, or `local`. */
export function getDomainFromUrl(url: unknown): string {
  const parsed = URL.parse(textOf(url));
  return (parsed && plainHostname(parsed)) || 'local';
}
