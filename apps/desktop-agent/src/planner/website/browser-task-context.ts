import type { BrowserTaskContext } from '#shared/ai/facts/browser-decision.ts';
import type { ToldMessage } from '#shared/ai/facts/told.ts';
import { isOneOf, listOf, membersOf, textOf, type Unread } from '#shared/checks.ts';
import { latestMessages } from '#shared/turns/latest-messages.ts';
import { requireFeatureContext } from '../../hosted/ai/context-budgets.ts';
import type { ProductPolicy } from '../../hosted/policy/product-policy.ts';

const ROLES = ['user', 'assistant'] as const;
const RELATIONSHIPS = ['continue_pending', 'related_request', 'new_task'] as const;

/**
 * What was said, for whoever carries a task out in the browser and sees only its description. Long messages are cut only
 * as they leave: a step may quote them whole.
 */
export function browserTaskContext(
  policy: Pick<ProductPolicy, 'getDesktopProductPolicy'>,
  latestMessage: string,
  messages: unknown = [],
  relationship: unknown = null,
): BrowserTaskContext {
  const limits = requireFeatureContext(policy, 'browserTask');
  return {
    relationship: isOneOf(relationship, RELATIONSHIPS) ? relationship : null,
    latestUserMessage: latestMessage,
    conversation: latestMessages(listOf(messages), limits.messages)
      .map((message) => membersOf(message as Unread<ToldMessage>))
      .flatMap(({ role, text, content }) => {
        const said = textOf(text ?? content).trim();
        return isOneOf(role, ROLES) && said ? [{ role, text: said }] : [];
      }),
  };
}
