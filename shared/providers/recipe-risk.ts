import type { BrowserPlanStep } from '../browser/plan.ts';
import { isOneOf, membersOf } from '../checks.ts';

/** In rising order. */
const RECIPE_RISKS = ['read_only', 'navigation', 'form_fill', 'state_change'] as const;
type RecipeRisk = (typeof RECIPE_RISKS)[number];

/** A short browser plan for one provider's website, as the service signs it. */
export interface SignedRecipe {
  readonly id: string;
  readonly provider: string;
  readonly version: number;
  readonly domains: readonly string[];
  readonly risk: RecipeRisk;
  readonly steps: readonly Omit<BrowserPlanStep, 'effect' | 'emails' | 'field' | 'resumeId'>[];
  readonly provenance: { readonly source: 'orvan_reviewed'; readonly publishedAt: string };
  readonly runtimeCompatibility: { readonly min: string };
  readonly signature: string;
}

/** What an operation needs; every other one only reads. */
const NEEDS = new Map<unknown, RecipeRisk>([
  ['click_text', 'state_change'],
  ['press', 'state_change'],
  ['fill_label', 'form_fill'],
  ['fill_placeholder', 'form_fill'],
]);

/** Whether the risk that a recipe declares is at least that of everything it does. */
export function riskCoversProviderRecipeSteps(risk: unknown, steps: unknown): boolean {
  if (!isOneOf(risk, RECIPE_RISKS) || !Array.isArray(steps)) return false;
  const declared = RECIPE_RISKS.indexOf(risk);
  return steps.every(
    (step) => RECIPE_RISKS.indexOf(NEEDS.get(membersOf(step).op) ?? 'read_only') <= declared,
  );
}
