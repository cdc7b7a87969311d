import { type JsonRecord, pick, withoutAbsent } from '../../checks.ts';
import type { CapabilityOverride } from '../execution/capability-overrides.ts';
import type { ConnectedProvider } from '../execution/connected-providers.ts';
import { executionPolicy, validateExecutionPolicy } from '../execution-policy.ts';
import { optional, policyList, policyRecord, policyText, policyTexts } from './policy-values.ts';

export interface ProvidersPolicy {
  readonly connectedProviders: readonly ConnectedProvider[];
  readonly providerCapabilityOverrides: readonly CapabilityOverride[];
}

/** The reviewed providers, cut down to the fields we know and held to the rules of the installed policy. */
export function validateProviders(value: unknown): ProvidersPolicy {
  const section = value === undefined ? {} : policyRecord(value);
  const providers = {
    connectedProviders: policyList(section.connectedProviders, 50).map(connectedProvider),
    providerCapabilityOverrides: policyList(section.providerCapabilityOverrides, 50).map(capabilityOverride),
  };
  const combined: unknown = { ...executionPolicy, ...providers };
  validateExecutionPolicy(combined);
  const { connectedProviders = [], providerCapabilityOverrides = [] } = combined;
  return { connectedProviders, providerCapabilityOverrides };
}

function connectedProvider(value: unknown): JsonRecord {
  const provider = policyRecord(value);
  return withoutAbsent({
    ...pick(provider, ['id', 'label', 'endpoint', 'websiteUrl', 'setupTool', 'accessMode', 'financial']),
    oauthClientSetup: optional(provider, 'oauthClientSetup', (setup) => ({
      url: policyText(policyRecord(setup).url, 500),
    })),
    aliases: policyTexts(provider.aliases),
    api: optional(provider, 'api', (api) => ({
      adapter: policyText(policyRecord(api).adapter, 60),
      aliases: policyTexts(policyRecord(api).aliases, 30),
    })),
    readOnlyTools: policyTexts(provider.readOnlyTools),
    approvalRequiredTools: optional(provider, 'approvalRequiredTools', policyTexts),
    queryCostGuard: optional(provider, 'queryCostGuard', (guard) =>
      pick(policyRecord(guard), ['tool', 'dryRunArgument', 'maxEstimatedBytes']),
    ),
    oauth: optional(provider, 'oauth', (oauth) => ({
      ...pick(policyRecord(oauth), ['adapter', 'externalAuthorization']),
      scopes: policyTexts(policyRecord(oauth).scopes),
    })),
  });
}

function capabilityOverride(value: unknown): JsonRecord {
  const override = policyRecord(value);
  const capabilities = policyRecord(override.capabilities);
  return {
    endpoint: policyText(override.endpoint),
    capabilities: withoutAbsent({
      readOnlyTools: optional(capabilities, 'readOnlyTools', policyTexts),
      documentationTools: optional(capabilities, 'documentationTools', policyTexts),
      inputChoiceSources: optional(capabilities, 'inputChoiceSources', (sources) =>
        policyList(sources, 20).map((source) => rebuild(source, INPUT_CHOICES)),
      ),
      contentPublishing: optional(capabilities, 'contentPublishing', (contract) =>
        rebuild(contract, CONTENT_PUBLISHING),
      ),
      mediaUpload: optional(capabilities, 'mediaUpload', (contract) => rebuild(contract, MEDIA_UPLOAD)),
      operationTools: optional(capabilities, 'operationTools', (rules) =>
        policyList(rules, 50).map((rule) => rebuild(rule, OPERATION_RULE)),
      ),
      resourceDiscovery: optional(capabilities, 'resourceDiscovery', (discovery) =>
        rebuild(discovery, RESOURCE_DISCOVERY),
      ),
    }),
  };
}

/** Which fields of a record are kept. The rules of the execution policy judge those that are copied. */
interface Shape {
  readonly copied: readonly string[];
  readonly lists: readonly string[];
  readonly optionalLists?: readonly string[];
  /** Records within it, which may be left out. */
  readonly records?: Readonly<Record<string, Shape>>;
}

function rebuild(value: unknown, { copied, lists, optionalLists = [], records = {} }: Shape): JsonRecord {
  const record = policyRecord(value);
  return withoutAbsent({
    ...pick(record, copied),
    ...Object.fromEntries(lists.map((name) => [name, policyTexts(record[name])])),
    ...Object.fromEntries(optionalLists.map((name) => [name, optional(record, name, policyTexts)])),
    ...Object.fromEntries(
      Object.entries(records).map(([name, shape]) => [
        name,
        optional(record, name, (part) => rebuild(part, shape)),
      ]),
    ),
  });
}

const OPERATION_RULE: Shape = {
  copied: ['tool', 'actionField', 'operationField'],
  lists: ['readActions', 'executionActions', 'readOperations'],
  records: { confirmation: { copied: ['container', 'field'], lists: [] } },
};

const INPUT_CHOICES: Shape = {
  copied: ['field', 'tool', 'actionField', 'executionAction', 'operationField', 'operation', 'siteField'],
  lists: ['recordPaths', 'idFields'],
  optionalLists: ['labelFields', 'descriptionFields'],
};

const CONTENT_PUBLISHING: Shape = {
  copied: [
    'tool',
    'actionField',
    'executionAction',
    'operationField',
    'paramsField',
    'siteField',
    'contentField',
    'titleField',
    'slugField',
    'authorField',
    'defaultSlugLabel',
    'defaultAuthorLabel',
    'resultStatusField',
  ],
  lists: ['resultRecordPaths', 'resultIdFields', 'resultOperations', 'draftStates', 'operations'],
  optionalLists: ['resultUrlFields'],
};

const MEDIA_UPLOAD: Shape = {
  copied: [
    'tool',
    'actionField',
    'executionAction',
    'operationField',
    'operation',
    'paramsField',
    'siteField',
    'contentField',
    'filenameField',
    'mimeField',
    'altField',
  ],
  lists: ['contentOperations'],
};

const RESOURCE_DISCOVERY: Shape = {
  copied: ['resourceType', 'tool', 'readOnly', 'arguments', 'optional'],
  lists: ['contextFields'],
  optionalLists: ['bindingFields'],
  records: {
    pagination: { copied: ['pageArgument', 'pageField', 'nextPageField', 'firstPage'], lists: [] },
    selection: {
      copied: ['field'],
      lists: ['recordPaths', 'valueFields', 'labelFields', 'descriptionFields'],
    },
  },
};
