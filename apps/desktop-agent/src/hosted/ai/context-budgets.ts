import type { AIContextPolicy } from '#shared/policy/context/ai-context-policy.ts';
import type { FeatureContextBudget, FeatureContextKind } from '#shared/policy/context/feature-context.ts';
import { type ProductPolicy, policyUnavailable } from '../policy/product-policy.ts';

type PolicyReader = Pick<ProductPolicy, 'getDesktopProductPolicy'>;

/** How much of the user's context may go to the AI at present. */
export function requireAIContextPolicy({ getDesktopProductPolicy }: PolicyReader): AIContextPolicy {
  const context = getDesktopProductPolicy()?.aiContext;
  if (!context) throw policyUnavailable('Refresh product policy before using AI context.');
  return context;
}

export function requireFeatureContext<Kind extends FeatureContextKind>(
  policy: PolicyReader,
  kind: Kind,
): FeatureContextBudget<Kind> {
  const budgets: { readonly [Each in FeatureContextKind]?: FeatureContextBudget<Each> } =
    requireAIContextPolicy(policy);
  const budget = budgets[kind];
  if (!budget) throw policyUnavailable('Refresh feature context policy before continuing.');
  return budget;
}
