import { isSignedByService } from '#common/service-signature.ts';
import {
  isIntegerWithin,
  type JsonRecord,
  listOf,
  membersOf,
  textOf,
  type Unread,
  type UnreadMembers,
} from '#shared/checks.ts';
import { deepFreeze } from '#shared/deep-freeze.ts';
import { riskCoversProviderRecipeSteps, type SignedRecipe } from '#shared/providers/recipe-risk.ts';
import { runtimeIsCompatible } from '#shared/skills/runtime-version.ts';
import { isUtcTimestamp } from '#shared/text/utc-timestamp.ts';
import { type RecipeStep, recipeDomain, recipeName, recipeStep } from './recipe-step.ts';

/** A short browser plan for one provider's website, reviewed and signed by the service. */
export interface ProviderRecipe extends JsonRecord {
  readonly id: string;
  readonly provider: string;
  readonly version: number;
  readonly domains: readonly string[];
  readonly steps: readonly RecipeStep[];
}

/** Checks a list of recipes. One that is no good refuses all. */
export function validateProviderRecipes(
  recipes: unknown,
  publicKey: string,
  runtimeVersion: string,
): readonly ProviderRecipe[] {
  const received = listOf(recipes as Unread<readonly SignedRecipe[]>).map(membersOf);
  if (received.length && !publicKey) throw new Error('Provider recipes require a pinned signing key.');
  const accepted = received.map((recipe) => {
    requireSignature(recipe, publicKey);
    return readRecipe(recipe, runtimeVersion);
  });
  if (new Set(accepted.map(({ id }) => id)).size < accepted.length) refuse();
  return deepFreeze(accepted);
}

function requireSignature({ signature, ...content }: UnreadMembers<SignedRecipe>, publicKey: string): void {
  if (signature && isSignedByService(content, textOf(signature), publicKey)) return;
  throw new Error('Provider recipe signature is invalid.');
}

function readRecipe(received: UnreadMembers<SignedRecipe>, runtimeVersion: string): ProviderRecipe {
  const domains = listOf(received.domains).map(recipeDomain);
  const recipe = {
    ...received,
    id: recipeName(received.id),
    provider: recipeName(received.provider),
    version: Math.round(Number(received.version)),
    domains,
    steps: listOf(received.steps).map((step) => recipeStep(membersOf(step), domains)),
  };
  const { source, publishedAt } = membersOf(received.provenance);
  const isSound =
    recipe.id !== '' &&
    recipe.provider !== '' &&
    recipe.version >= 1 &&
    isIntegerWithin(domains.length, 1, 12) &&
    !domains.includes('') &&
    isIntegerWithin(recipe.steps.length, 1, 8) &&
    riskCoversProviderRecipeSteps(received.risk, recipe.steps) &&
    source === 'orvan_reviewed' &&
    isUtcTimestamp(publishedAt) &&
    runtimeIsCompatible(runtimeVersion, membersOf(received.runtimeCompatibility).min);
  return isSound ? recipe : refuse();
}

function refuse(): never {
  throw new Error('Provider recipe contract is invalid.');
}
