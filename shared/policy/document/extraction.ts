import { integerWithin, isNumberWithin, membersOf } from '../../checks.ts';
import { policyList, policyText } from './policy-values.ts';

/** How sure we are of values read from pages, and the patterns that read them. */
export interface ExtractionPolicy {
  readonly regexConfidence: number;
  readonly selectorConfidence: number;
  readonly cachedConfidence: number;
  /** A value from the cache never counts for more. */
  readonly cachedConfidenceCap: number;
  readonly stripeScheduleConfidence: number;
  readonly maxCachedValueAgeMs: number;
  readonly stripeBalanceRegexes: readonly {
    readonly name: string;
    readonly key: string;
    readonly pattern: string;
    readonly flags: 'i';
    /** The capture groups of the amount and of its unit. */
    readonly value_group: number;
    readonly unit_group: number;
  }[];
  readonly stripeSchedulePatterns: readonly { readonly pattern: string; readonly prefix: string }[];
}

export function validateExtraction(value: unknown): ExtractionPolicy {
  const section = membersOf(value);
  return {
    regexConfidence: confidence(section.regexConfidence),
    selectorConfidence: confidence(section.selectorConfidence),
    cachedConfidence: confidence(section.cachedConfidence),
    cachedConfidenceCap: confidence(section.cachedConfidenceCap),
    stripeScheduleConfidence: confidence(section.stripeScheduleConfidence),
    maxCachedValueAgeMs: limit(section.maxCachedValueAgeMs, 0, 86_400_000),
    stripeBalanceRegexes: policyList(section.stripeBalanceRegexes, 10)
      .map(membersOf)
      .map((rule) => ({
        name: policyText(rule.name),
        key: policyText(rule.key),
        pattern: pattern(rule.pattern),
        flags: 'i',
        value_group: limit(rule.value_group, 1, 10),
        unit_group: limit(rule.unit_group, 1, 10),
      })),
    stripeSchedulePatterns: policyList(section.stripeSchedulePatterns, 10)
      .map(membersOf)
      .map((rule) => ({ pattern: pattern(rule.pattern), prefix: policyText(rule.prefix, 100) })),
  };
}

function confidence(value: unknown): number {
  if (!isNumberWithin(value, 0, 1)) throw new Error('Invalid extraction confidence.');
  return value;
}

function limit(value: unknown, lowest: number, highest: number): number {
  return integerWithin(value, lowest, highest, 'Invalid suggestion policy limit.');
}

/** Throws for a pattern that doesn't compile, which is better found here than on a page. */
function pattern(value: unknown): string {
  const source = policyText(value, 2_000);
  return new RegExp(source, 'i') && source;
}
