/*
 * Checks what was reviewed about the tools of each provider endpoint. Every override gets a
 * normalized address and then a check of its capabilities, in which the operation rules come first
 * because the later checks build on them. The first fault throws.
 */
import { membersOf } from '../../checks.ts';
import {
  type ContentPublishing,
  type MediaUpload,
  requireContentPublishing,
  requireMediaUpload,
} from './content-writes.ts';
import { requireRecord, requireTextList, safeHttpsUrl } from './field-rules.ts';
import { type InputChoiceSource, requireInputChoiceSources } from './input-choices.ts';
import { type OperationRule, requireOperationRules } from './operation-rules.ts';
import { type ResourceDiscovery, requireResourceDiscovery } from './resource-discovery.ts';

/** What was reviewed about the tools of one provider's server. */
export interface CapabilityOverride {
  readonly endpoint: string;
  readonly capabilities: ProviderCapabilities;
}

export interface ProviderCapabilities {
  readonly readOnlyTools?: readonly string[];
  readonly documentationTools?: readonly string[];
  readonly operationTools?: readonly OperationRule[];
  readonly inputChoiceSources?: readonly InputChoiceSource[];
  readonly contentPublishing?: ContentPublishing;
  readonly mediaUpload?: MediaUpload;
  readonly resourceDiscovery?: ResourceDiscovery;
}

/**
 * Compares addresses in the form safeHttpsUrl returns, so two spellings of one endpoint, differing
 * in the host's case or the closing slash, count as duplicates.
 */
export function requireCapabilityOverrides(
  overrides: readonly unknown[],
): asserts overrides is CapabilityOverride[] {
  const endpoints = new Set<string>();
  for (const override of overrides) {
    const { endpoint, capabilities } = membersOf(override);
    const url = safeHttpsUrl(endpoint, 'provider capability endpoint');
    if (endpoints.has(url)) throw new Error(`Duplicate provider capability endpoint: ${url}`);
    endpoints.add(url);
    requireCapabilities(capabilities, `provider capability ${url}`);
  }
}

function requireCapabilities(value: unknown, label: string): void {
  requireRecord(value, `Execution policy ${label} must be an object.`);
  const { readOnlyTools = [], documentationTools, resourceDiscovery } = value;

  // Checked only when given, because requireTextList refuses an empty list by default. The default
  // `[]` still serves the choice sources below.
  if (value.readOnlyTools !== undefined) requireTextList(readOnlyTools, `${label} readOnlyTools`);
  // The returned rules tell reads from writes for choice sources, publishing and uploads, so this
  // call must come before theirs.
  const rules = requireOperationRules(value.operationTools, label);
  if (documentationTools !== undefined) requireTextList(documentationTools, `${label} documentationTools`);
  requireInputChoiceSources(value.inputChoiceSources, { label, rules, readOnlyTools });
  requireContentPublishing(value.contentPublishing, label, rules);
  requireMediaUpload(value.mediaUpload, label, rules);

  // An endpoint without reviewed operations is only worth listing for the resources it can name.
  if (resourceDiscovery === undefined && rules.length > 0) return;
  // Reached with `undefined` when there are no operation rules either, and then it throws. A
  // discovery that is given gets checked even if rules exist.
  requireResourceDiscovery(resourceDiscovery, label);
}
