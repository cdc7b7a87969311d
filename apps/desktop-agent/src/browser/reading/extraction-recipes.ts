// What worked to read a value from a kind of page, such as a balance on a dashboard, kept so that the next read needs no AI.
import { join } from 'node:path';
import { runInNewContext } from 'node:vm';
import type { Page } from 'playwright-core';

import {
  readVersionedStore,
  updateVersionedStore,
  type VersionedStoreOptions,
} from '#common/storage/versioned-store.ts';
import type { ReplyForms } from '#shared/ai/replies/forms.ts';
import { isRecord } from '#shared/checks.ts';
import { errorCode } from '#shared/coded-error.ts';
import type { ExtractionPolicy } from '#shared/policy/document/extraction.ts';
import { oneLine } from '#shared/text/one-line.ts';
import { policyUnavailable } from '../../hosted/policy/product-policy.ts';
import type { PolicyReader } from './open-document.ts';

interface Named {
  readonly key?: string;
  readonly name?: string;
  readonly label?: string;
}

type LearnedRule = ReplyForms['learnExtractionRecipeWithAI']['data']['regexes'][number];

interface RegexRule extends Named, Partial<Pick<LearnedRule, 'pattern' | 'value_group' | 'unit_group'>> {
  readonly flags?: string;
  readonly currency_group?: number;
}

interface SelectorRule extends Named {
  readonly selector?: string;
  readonly attribute?: string;
  readonly unit?: string;
  readonly confidence?: number;
}

interface CachedValue extends Named {
  readonly value?: string | number | null;
  readonly unit?: string | null;
  readonly currency?: string;
  readonly confidence?: number;
  readonly extraction_hint?: string;
}

export interface ExtractionRecipe {
  readonly key?: string;
  readonly updatedAt?: string;
  /** Of values that have no label or unit of their own. */
  readonly label?: string;
  readonly currency?: string;
  readonly version?: number;
  readonly domain?: string;
  readonly pageType?: string;
  readonly page_type?: string;
  readonly regexes?: readonly RegexRule[];
  readonly selectors?: readonly SelectorRule[];
  /** What was found last time. */
  readonly values?: readonly CachedValue[];
  readonly possibleActions?: readonly unknown[];
  readonly suggestedActions?: readonly unknown[];
  readonly maxCachedValueAgeMs?: number;
}

export interface ExtractedValue {
  readonly key: string;
  readonly label: string;
  readonly value: string;
  readonly unit: string | null;
  readonly confidence: number;
  readonly extraction_hint: string;
}

export interface PageTexts {
  readonly visibleText?: string;
  readonly textForAI?: string;
  readonly html?: string;
}

export type ExtractionResult = ReturnType<typeof resultOf>;

const UNLABELLED = 'Extracted value';
/** How long a pattern may search, in the processor's time, of which a busy machine gives less. */
const PATTERN_LIMIT_MS = 250;

const STORE: VersionedStoreOptions<{ recipes: Record<string, ExtractionRecipe> }> = {
  version: 1,
  holds: null,
  createDefault: () => ({ recipes: {} }),
  migrate: (document, version) => (version >= 1 || isRecord(document.recipes) ? document : { recipes: {} }),
  validate({ recipes }) {
    if (!isRecord(recipes)) throw new Error('Extraction recipes are invalid.');
  },
};

const storeFile = (rootDir: string) => join(rootDir, 'data', 'extraction-recipes.local.json');

export async function getExtractionRecipe(rootDir: string, key: string): Promise<ExtractionRecipe | null> {
  const { recipes } = await readVersionedStore(storeFile(rootDir), STORE);
  return Object.hasOwn(recipes, key) ? recipes[key]! : null;
}

/** Stores how values are read from a site. Stored fields that are not given stay. */
export async function saveExtractionRecipe(
  rootDir: string,
  key: string,
  fields: ExtractionRecipe,
): Promise<ExtractionRecipe> {
  const saved = await updateVersionedStore(storeFile(rootDir), STORE, ({ recipes }) => ({
    recipes: { ...recipes, [key]: { ...recipes[key], ...fields, key, updatedAt: new Date().toISOString() } },
  }));
  return saved.recipes[key]!;
}

export function requireExtractionPolicy(productPolicy: PolicyReader): ExtractionPolicy {
  const extraction = productPolicy.getDesktopProductPolicy()?.extraction;
  if (!extraction) throw policyUnavailable('Refresh product policy before extracting cached evidence.');
  return extraction;
}

/** What the recipe's expressions find in the texts, else its value from last time while that is recent, else null. */
export function extractWithRecipe(
  texts: PageTexts,
  recipe: ExtractionRecipe | null,
  policy: PolicyReader,
): ExtractionResult | null {
  if (!recipe) return null;
  const values = matchedValues(texts, recipe, policy);
  return values.length > 0 ? resultOf('recipe_regex', values, recipe) : cachedResult(recipe, policy);
}

/** What the recipe finds in a page: by its selectors in the live one first, then in the texts. */
export async function extractWithRecipeFromPage(
  page: Page,
  texts: PageTexts,
  recipe: ExtractionRecipe | null,
  policy: PolicyReader,
): Promise<ExtractionResult | null> {
  if (!recipe) return null;
  const selected: ExtractedValue[] = [];
  for (const rule of recipe.selectors ?? []) {
    const value = await selectedText(page, rule);
    if (!value) continue;
    selected.push({
      key: rule.key || rule.name || 'value',
      label: rule.label || rule.name || rule.key || UNLABELLED,
      value,
      unit: rule.unit || null,
      confidence: rule.confidence ?? requireExtractionPolicy(policy).selectorConfidence,
      extraction_hint: `Matched cached selector ${rule.selector}`,
    });
  }
  const matched = matchedValues(texts, recipe, policy);
  const values = firstOfEachKey([...selected, ...matched]);
  if (values.length === 0) return cachedResult(recipe, policy);
  return resultOf(values.length === matched.length ? 'recipe_regex' : 'recipe_selector', values, recipe);
}

async function selectedText(
  page: Page,
  { selector, attribute = 'innerText' }: SelectorRule,
): Promise<string> {
  if (!selector || /:contains\s*\(/i.test(selector)) return '';
  const elements = page.locator(`css=${selector}`);
  const reading = ['innerText', 'text', 'textContent'].includes(attribute)
    ? // biome-ignore lint/performance/useDomNodeTextContent: hidden text is no part of a value
      elements.evaluateAll((found: HTMLElement[]) => found.map((one) => one.innerText || one.textContent))
    : elements.evaluateAll((found, name) => found.map((one) => one.getAttribute(name)), attribute);
  const texts = (await reading.catch(() => [])).map((text) => oneLine(text));
  return [...new Set(texts.filter(Boolean))].join(', ');
}

function matchedValues(texts: PageTexts, recipe: ExtractionRecipe, policy: PolicyReader): ExtractedValue[] {
  const values = (recipe.regexes ?? []).flatMap((rule) => {
    const match = firstMatch(rule, texts);
    if (!match) return [];
    const found = match[rule.value_group ?? 1]!;
    return {
      key: rule.key || rule.name || recipe.label || 'value',
      label: rule.label || rule.name || recipe.label || UNLABELLED,
      value: found.replace(/[^\d.,-]/g, '').replace(/,$/, '') || found.trim(),
      unit: match[rule.unit_group ?? rule.currency_group ?? -1] || recipe.currency || null,
      confidence: requireExtractionPolicy(policy).regexConfidence,
      extraction_hint: `Matched cached regex ${rule.name || rule.key || rule.pattern}`,
    };
  });
  return firstOfEachKey(values);
}

function firstMatch(
  { pattern, flags = 'i', value_group = 1 }: RegexRule,
  texts: PageTexts,
): RegExpExecArray | null {
  if (!pattern) return null;
  try {
    const expression = new RegExp(pattern, flags.replaceAll('g', ''));
    for (const text of [texts.visibleText, texts.textForAI, texts.html]) {
      const match = execWithinLimit(expression, text ?? '');
      if (match?.[value_group]) return match;
    }
  } catch {
    // A rule that does not compile or end is skipped.
  }
  return null;
}

/**
 * Searches a text by a pattern, for a limited time. A model wrote the pattern and a website the text:
 * together they can search for ever.
 */
function execWithinLimit(expression: RegExp, text: string): RegExpExecArray | null {
  for (let timeout = PATTERN_LIMIT_MS; ; timeout *= 2) {
    const before = process.threadCpuUsage();
    try {
      return runInNewContext('expression.exec(text)', { expression, text }, { timeout });
    } catch (error) {
      const { user, system } = process.threadCpuUsage(before);
      if (errorCode(error) !== 'ERR_SCRIPT_EXECUTION_TIMEOUT' || user + system >= PATTERN_LIMIT_MS * 1_000)
        throw error;
    }
  }
}

function firstOfEachKey(values: readonly ExtractedValue[]): ExtractedValue[] {
  return [...Map.groupBy(values, ({ key }) => key.toLowerCase()).values()].map(([first]) => first!);
}

function cachedResult(recipe: ExtractionRecipe, productPolicy: PolicyReader): ExtractionResult | null {
  const cached = recipe.values?.find(({ value }) => value !== null && value !== undefined);
  if (!cached) return null;
  const policy = requireExtractionPolicy(productPolicy);
  const age = Date.now() - Date.parse(recipe.updatedAt ?? '');
  const oldest = Math.min(recipe.maxCachedValueAgeMs ?? Number.POSITIVE_INFINITY, policy.maxCachedValueAgeMs);
  if (!(age >= 0 && age <= oldest)) return null;
  const value = {
    key: cached.key || cached.name || 'value',
    label: cached.label || cached.name || recipe.label || UNLABELLED,
    value: String(cached.value),
    unit: cached.unit || cached.currency || recipe.currency || null,
    confidence: cached.confidence ?? policy.cachedConfidence,
    extraction_hint: cached.extraction_hint || 'Recent cached extraction value',
  };
  return resultOf('recipe_cached_value', [value], recipe, {
    confidence: Math.min(policy.cachedConfidenceCap, value.confidence),
    evidence: 'Used a recent cached extracted value because the current DOM did not expose dashboard text.',
  });
}

function resultOf(
  source: 'recipe_regex' | 'recipe_selector' | 'recipe_cached_value',
  values: readonly ExtractedValue[],
  recipe: ExtractionRecipe,
  certainty = {
    confidence: Math.min(...values.map(({ confidence }) => confidence)),
    evidence: `Matched ${values.length} cached recipe ${values.length === 1 ? 'field' : 'fields'}.`,
  },
) {
  const { value, unit, label } = values[0]!;
  const text = values.map((one) => `${one.label}: ${one.value}${one.unit ? ` ${one.unit}` : ''}`).join('\n');
  const { version = 1, domain = '', selectors = [], regexes = [] } = recipe;
  const data = {
    status: 'found',
    answer: { text, ...certainty, needs_login: false },
    extracted_values: values,
    recipe: { version, domain, page_type: recipe.pageType || recipe.page_type || '', selectors, regexes },
    suggested_actions: recipe.possibleActions ?? recipe.suggestedActions ?? [],
    found: true,
    value,
    values: values.map((one) => ({ ...one, name: one.key })),
    balance: value,
    currency: unit,
    label,
    ...certainty,
    needs_login: false,
  };
  return { ok: true, source, data } as const;
}
