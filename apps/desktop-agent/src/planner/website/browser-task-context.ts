import { isOneOf, listOf, membersOf } from '#shared/checks.ts';
import { compactBrowserTaskContext } from '#shared/policy/context/compact-history.ts';
import type { BrowserTaskContext } from '../../browser/types.ts';
import { requireFeatureContext } from '../../hosted/ai/context-budgets.ts';
import type { ProductPolicy } from '../../hosted/policy/product-policy.ts';
import { redactSensitiveText } from '../../turns/redaction/sensitive-text.ts';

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
    .map(({ role, text, content }) => ({ role, text: redactSensitiveText(text ?? content) }));
  return compactBrowserTaskContext(
    {
      relationship: isOneOf(relationship, RELATIONSHIPS) ? relationship : null,
      latestUserMessage: redactSensitiveText(latestMessage),
      conversation: said,
    },
    requireFeatureContext(policy, 'browserTask'),
  );
}
