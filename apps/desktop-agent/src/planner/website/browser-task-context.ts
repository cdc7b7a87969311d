import { isOneOf, listOf, membersOf, textOf } from '#shared/checks.ts';
import { compactBrowserTaskContext } from '#shared/policy/context/compact-history.ts';
import type { BrowserTaskContext } from '../../browser/types.ts';
import { requireFeatureContext } from '../../hosted/ai/context-budgets.ts';
import type { ProductPolicy } from '../../hosted/policy/product-policy.ts';

const RELATIONSHIPS = ['continue_pending', 'related_request', 'new_task'] as const;

/** What was said, for whoever carries a task out in the browser and sees only its description. */
export function browserTaskContext(
  policy: Pick<ProductPolicy, 'getDesktopProductPolicy'>,
  latestMessage: string,
  messages: unknown = [],
  relationship: unknown = null,
): BrowserTaskContext {
  const said = listOf(messages)
    .map(membersOf)
    .map(({ role, text, content }) => ({ role, text: textOf(text ?? content) }));
  return compactBrowserTaskContext(
    {
      relationship: isOneOf(relationship, RELATIONSHIPS) ? relationship : null,
      latestUserMessage: latestMessage,
      conversation: said,
    },
    requireFeatureContext(policy, 'browserTask'),
  );
}
