// Many tools want the id of a site, a workspace or a project that the user never typed. The policy names the one tool
// that lists them; only the reviewed fields of its results become inputs, and never from a partial view.
import { isDeepStrictEqual } from 'node:util';

import { canonicalJson, sortedNames } from '#shared/canonical-json.ts';
import { isFilledText, isRecord, type JsonRecord, listOf, membersOf, pick } from '#shared/checks.ts';
import type { ResourceDiscovery } from '#shared/policy/execution/resource-discovery.ts';
import type { Transcript } from '#shared/providers/plan.ts';
import type { InputChoice, InputChoices, ProviderToolDescriptor } from '#shared/providers/tools.ts';
import { parseSecureUrl } from '#shared/web/web-url.ts';
import { UNSAFE_KEYS } from '../tools/arguments.ts';
import { dataOfEntry, ownMember, recordsAt, usableValues } from '../tools/results.ts';

const MAX_CONTEXT_DEPTH = 6;

/** The resources that the transcript has found. */
export interface Inventory {
  readonly contract?: ResourceDiscovery;
  readonly pages: readonly object[];
  readonly records: readonly JsonRecord[];
  /** The first hundred identifiers. */
  readonly values: readonly string[];
  /** Every page was read, to its full depth. */
  readonly complete: boolean;
}

export function providerDiscoveryContext(
  contract: ResourceDiscovery | undefined,
  transcript: Transcript,
): Inventory {
  if (!contract) return { pages: [], records: [], values: [], complete: false };
  const { contextFields } = contract;
  const { pages, isWhole } = readPages(contract, transcript);
  const records: JsonRecord[] = [];
  let complete = isWhole;

  function scan(value: unknown, depth: number): void {
    if (typeof value !== 'object' || value === null) return;
    if (depth > MAX_CONTEXT_DEPTH) {
      complete = false;
      return;
    }
    if (isRecord(value) && contextFields.every((field) => isScalar(ownMember(value, field))))
      records.push(value);
    for (const member of Object.values(value)) scan(member, depth + 1);
  }

  for (const page of pages) scan(page, 0);
  const values = new Set(records.flatMap((record) => contextFields.map((field) => String(record[field]))));
  return { contract, pages, records, values: [...values].slice(0, 100), complete };
}

function isScalar(value: unknown): boolean {
  return value !== '' && ['string', 'number', 'boolean'].includes(typeof value);
}

function readPages(
  contract: ResourceDiscovery,
  transcript: Transcript,
): { pages: object[]; isWhole: boolean } {
  const entries = transcript.filter(({ tool }) => tool === contract.tool);
  if (!contract.pagination) {
    const last = entries.map(dataOfEntry).findLast(Boolean);
    return { pages: last ? [last] : [], isWhole: Boolean(last) };
  }

  const { pageArgument, pageField, nextPageField, firstPage } = contract.pagination;
  const held = new Map<unknown, { data: object; next: unknown }>();
  let traversal = '';
  for (const entry of entries) {
    const { [pageArgument]: page = firstPage, ...others } = { ...contract.arguments, ...entry.arguments };
    const scope = canonicalJson(others, sortedNames);
    if (scope !== traversal) held.clear();
    traversal = scope;
    if (!Number.isSafeInteger(page) || Number(page) < firstPage) continue;

    const data = dataOfEntry(entry);
    // A first page that has changed begins a new inventory; one that was only read again does not.
    if (page === firstPage && held.has(page) && !isDeepStrictEqual(held.get(page)?.data, data)) held.clear();
    const next = ownMember(data, nextPageField);
    const leadsOn = next === null || (Number.isSafeInteger(next) && Number(next) > Number(page));
    if (data && leadsOn && ownMember(data, pageField) === page) held.set(page, { data, next });
    else held.delete(page);
  }

  const pages: object[] = [];
  for (let page = held.get(firstPage); page; page = held.get(page.next)) {
    pages.push(page.data);
    if (page.next === null) return { pages, isWhole: true };
  }
  return { pages, isWhole: false };
}

/** The inputs that need no asking, because there is exactly one resource. */
export function providerDiscoveryBindings({ contract, records, complete }: Inventory): JsonRecord {
  const [first] = records;
  if (!contract || !first || !complete || !agreeOn(records, contract.contextFields)) return {};
  const bound = bindableFields(contract).filter(
    (field) => !UNSAFE_KEYS.includes(field) && isScalar(ownMember(first, field)) && agreeOn(records, [field]),
  );
  return pick(first, bound);
}

function bindableFields({ contextFields, bindingFields = [] }: ResourceDiscovery): string[] {
  return [...contextFields, ...bindingFields];
}

function agreeOn(records: readonly JsonRecord[], fields: readonly string[]): boolean {
  return (
    new Set(records.map((record) => JSON.stringify(fields.map((field) => ownMember(record, field))))).size ===
    1
  );
}

export function listsSites(contract: ResourceDiscovery | undefined): contract is ResourceDiscovery {
  return contract?.resourceType === 'site' && contract.contextFields.includes('url');
}

/** The site that a task names. Only that one binds: the account may reach other people's too. */
export function providerDiscoverySiteScope(inventory: Inventory, requestedOrigin?: string | null) {
  const { contract, complete } = inventory;
  if (!requestedOrigin || !listsSites(contract)) return null;
  const records = inventory.records.filter(({ url }) => parseSecureUrl(url)?.origin === requestedOrigin);
  const bindings = providerDiscoveryBindings({ ...inventory, records });
  const matched = agreeOn(records, bindableFields(contract)) && Object.keys(bindings).length > 0;
  return { complete, matched, bindings };
}

/** The resources that the user may pick from. Null when there is nothing to pick. */
export function providerDiscoveryChoices(inventory: Inventory, missingField: string): InputChoices | null {
  const { contract, pages, values } = inventory;
  if (!contract) return null;
  const { selection } = contract;
  if (!selection && !isFilledText(missingField, 200)) return null;
  const choices = selection ? selectedChoices(selection, pages, values) : plainChoices(inventory, contract);
  return choices.length > 1
    ? { field: selection?.field ?? missingField, choices: choices.slice(0, 20) }
    : null;
}

function plainChoices({ records, values }: Inventory, { contextFields }: ResourceDiscovery): InputChoice[] {
  const labels = new Map<string, string>();
  for (const record of records) {
    const identifiers = [...new Set(usableValues(record, contextFields))];
    const value = identifiers.find((identifier) => values.includes(identifier));
    if (value) labels.set(value, identifiers.join(' · ').slice(0, 500));
  }
  return [...labels].map(([value, label]) => ({ value, label, description: '' }));
}

function selectedChoices(
  { recordPaths, valueFields, labelFields, descriptionFields }: NonNullable<ResourceDiscovery['selection']>,
  pages: readonly object[],
  values: readonly string[],
): InputChoice[] {
  const choices = new Map<string, InputChoice>();
  for (const record of pages.flatMap((page) => recordsAt(page, recordPaths))) {
    const value = usableValues(record, valueFields).find((identifier) => values.includes(identifier));
    if (!value || choices.has(value)) continue;
    const [label = value] = usableValues(record, labelFields);
    const description = usableValues(record, descriptionFields).find((text) => text !== label) ?? '';
    choices.set(value, { value, label, description });
  }
  return [...choices.values()];
}

/** The tools without the inputs that are bound, so that the planner chooses only what is its to choose. */
export function providerPlannerTools(
  tools: readonly ProviderToolDescriptor[],
  bindings: JsonRecord,
): ProviderToolDescriptor[] {
  const isFree = (field: unknown) => !Object.hasOwn(bindings, String(field));
  return tools.map((tool) => {
    const { properties, required } = tool.inputSchema;
    const declared = Object.keys(membersOf(properties));
    if (declared.every(isFree)) return tool;
    const inputSchema = {
      ...tool.inputSchema,
      properties: pick(membersOf(properties), declared.filter(isFree)),
      ...(Array.isArray(required) && { required: listOf(required).filter(isFree) }),
    };
    return { ...tool, inputSchema };
  });
}
