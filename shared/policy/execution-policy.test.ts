/*
 * Tests the policy validator by starting from valid samples and breaking one thing at a time. The
 * samples `provider` and `capabilities` are first shown to pass, so a later refusal must come from
 * the change that a case makes. Tables then pair each change with the message it should cause,
 * which also pins down which check fires first. The last tests cover the planner's copy of the
 * policy and the syntax of OAuth scopes.
 */
import { expect, test } from 'vitest';

import {
  executionPolicy,
  executionPolicyPrompt,
  isOAuthScopeToken,
  validateExecutionPolicy,
} from './execution-policy.ts';

/**
 * A complete, valid provider. Its alias has a space and a capital, which lets a later case show
 * that “issue-TRACKER” counts as the same name.
 */
const provider = {
  id: 'tracker',
  label: 'Tracker',
  aliases: ['Issue tracker'],
  endpoint: 'https://mcp.tracker.example/',
  websiteUrl: 'https://tracker.example',
  readOnlyTools: [],
  oauth: { adapter: 'github', scopes: ['repo'], externalAuthorization: false },
  financial: false,
};

/**
 * `posts.get` is the only operation reviewed as a read. Any other operation sent through `run`,
 * such as `posts.create`, counts as changing state, and the cases on publishing and uploads depend
 * on that difference.
 */
const rule = {
  tool: 'site',
  actionField: 'action',
  operationField: 'operation',
  readActions: ['list'],
  executionActions: ['run'],
  readOperations: ['posts.get'],
  confirmation: { container: 'params', field: 'confirmed' },
};

/**
 * Shared by contentPublishing and mediaUpload. Tool, action field and operation field repeat those
 * of `rule`, since both kinds of write must refer to a reviewed operation tool.
 */
const fields = {
  tool: 'site',
  actionField: 'action',
  operationField: 'operation',
  executionAction: 'run',
  paramsField: 'params',
  siteField: 'site',
  contentField: 'content',
};

/**
 * A full set in which the parts refer to each other: the first choice source reads through the
 * read-only tool `search`, the second through the reviewed operation `posts.get`. Cases below pick
 * these sources by index, so their order matters.
 */
const capabilities = {
  readOnlyTools: ['search'],
  operationTools: [rule],
  inputChoiceSources: [
    { tool: 'search', field: 'author', siteField: 'site', idFields: ['id'], recordPaths: ['', 'data.items'] },
    {
      tool: 'site',
      field: 'post',
      siteField: 'site',
      idFields: ['id'],
      recordPaths: ['posts'],
      actionField: 'action',
      operationField: 'operation',
      executionAction: 'run',
      operation: 'posts.get',
    },
  ],
  contentPublishing: {
    ...fields,
    titleField: 'title',
    slugField: 'slug',
    authorField: 'author',
    resultStatusField: 'status',
    defaultSlugLabel: 'Chosen by the site',
    defaultAuthorLabel: 'You',
    operations: ['posts.create'],
    resultIdFields: ['id'],
    resultOperations: ['posts.create', 'posts.get'],
    draftStates: ['draft'],
    resultRecordPaths: [''],
  },
  mediaUpload: {
    ...fields,
    filenameField: 'filename',
    mimeField: 'mime',
    operation: 'media.create',
    contentOperations: ['posts.create'],
  },
  resourceDiscovery: {
    resourceType: 'site',
    tool: 'search',
    readOnly: true,
    arguments: {},
    contextFields: ['id', 'name'],
    pagination: { pageArgument: 'page', pageField: 'page', nextPageField: 'next', firstPage: 0 },
    selection: {
      field: 'site',
      valueFields: ['id'],
      labelFields: ['name'],
      descriptionFields: ['url'],
      recordPaths: ['sites'],
    },
  },
};

/**
 * Written in normalized form, lower case and with the closing slash, because the error messages
 * expected below quote the normalized address.
 */
const endpoint = 'https://mcp.tracker.example/';
/**
 * Replaces the whole provider list of the installed policy. The parameter is `unknown[]` so that
 * malformed entries get past the type checker.
 */
const withProviders = (...connectedProviders: unknown[]) => ({ ...executionPolicy, connectedProviders });
/**
 * Merges only the top level of the capabilities. A case that changes one member of
 * contentPublishing, for example, has to spread the original object itself, or the remaining
 * members would be lost.
 */
const withCapabilities = (changes: object) => ({
  ...executionPolicy,
  providerCapabilityOverrides: [{ endpoint, capabilities: { ...capabilities, ...changes } }],
});

test('accepts reviewed providers and their capabilities', () => {
  expect(() => validateExecutionPolicy(withProviders(provider))).not.toThrow();
  expect(() => validateExecutionPolicy(withCapabilities({}))).not.toThrow();
  // Takes out both optional lists, to show that a policy with routes alone is complete.
  const { connectedProviders, providerCapabilityOverrides, ...routes } = executionPolicy;
  expect(() => validateExecutionPolicy(routes)).not.toThrow();
});

// `null` fails on schemaVersion because that is the first member checked. The cases `train` and
// `MCP` pass as text lists and fail only when compared with the known routes, where case counts.
test.each<[unknown, string]>([
  [null, 'Execution policy schemaVersion must be a positive integer.'],
  [
    { ...executionPolicy, genericRoutes: [] },
    'Execution policy genericRoutes must be a non-empty string array.',
  ],
  [{ ...executionPolicy, genericRoutes: ['train'] }, 'Unknown generic execution route: train'],
  [
    { ...executionPolicy, skillRoutes: ['mcp', 'mcp'] },
    'Execution policy skillRoutes must not contain duplicates.',
  ],
  [{ ...executionPolicy, skillRoutes: ['MCP'] }, 'Unknown skill execution route: MCP'],
  [
    { ...executionPolicy, typedActionRoute: 'x' },
    'Execution policy typedActionRoute must be a planner route.',
  ],
  [{ ...executionPolicy, connectedProviders: {} }, 'Execution policy connectedProviders must be an array.'],
])('refuses routes that lead nowhere: %#', (policy, message) => {
  expect(() => validateExecutionPolicy(policy)).toThrow(message);
});

// Each change is laid over a second provider beside the valid one. The id with spaces collides
// because ids are trimmed before they are compared, and the alias “!” fails because nothing of it
// is left once punctuation is removed. The oauthClientSetup case fails because the sample already
// has `oauth`.
test.each<[object, string]>([
  [{ id: ' tracker ', aliases: ['Other'] }, 'Duplicate connected provider id: tracker'],
  [
    { id: 'other', aliases: ['issue-TRACKER'] },
    'Duplicate or invalid connected provider alias: issue-TRACKER',
  ],
  [{ id: 'other', aliases: ['!'] }, 'Duplicate or invalid connected provider alias: !'],
  [{ endpoint: 'https://me@tracker.example' }, 'tracker2 endpoint must be a credential-free HTTPS URL.'],
  [{ websiteUrl: 'http://tracker.example' }, 'tracker2 websiteUrl must be a credential-free HTTPS URL.'],
  [{ accessMode: 'write' }, 'Connected provider tracker2 accessMode must be read_write or read_only.'],
  [{ readOnlyTools: undefined }, 'tracker2 readOnlyTools must be a non-empty string array.'],
  [{ oauth: { ...provider.oauth, adapter: 'other' } }, 'Unsupported local OAuth adapter.'],
  [{ oauth: { ...provider.oauth, scopes: ['a b'] } }, 'oauth scope must use OAuth scope-token syntax.'],
  [{ oauthClientSetup: { url: 'https://a.b' } }, 'Connected provider tracker2 cannot mix OAuth setup modes.'],
  [{ financial: null }, 'Connected provider tracker2 financial must be boolean.'],
])('refuses a provider that could be mistaken or misused: %o', (changes, message) => {
  // The second provider gets its own id and alias first, so that it collides with the first one
  // only where `changes` makes it do so.
  const second = { ...provider, id: 'tracker2', aliases: ['Second'], ...changes };
  expect(() => validateExecutionPolicy(withProviders(provider, second))).toThrow(message);
});

// Each case breaks one link between the parts. Renaming the read-only tool to `other`, for
// instance, leaves the choice source that uses `search` without a reviewed tool. Offering
// `posts.get` as a publishing operation fails the other way round, because it is reviewed as a
// read.
test.each<[object, string]>([
  [{ operationTools: [rule, rule] }, 'Duplicate reviewed operation tool: site'],
  [
    { operationTools: [{ ...rule, actionField: '__proto__' }] },
    'Invalid reviewed operation field: __proto__',
  ],
  [
    { operationTools: [{ ...rule, readActions: ['run'] }] },
    'Reviewed read and execution actions overlap: site',
  ],
  [{ readOnlyTools: ['other'] }, 'Provider choices require an explicitly reviewed read tool.'],
  [
    { inputChoiceSources: [{ ...capabilities.inputChoiceSources[1], operation: 'posts.create' }] },
    'Provider choices require an explicitly reviewed read operation.',
  ],
  [
    { inputChoiceSources: [{ ...capabilities.inputChoiceSources[0], recordPaths: ['a..b'] }] },
    'Invalid provider choice record paths.',
  ],
  [
    { contentPublishing: { ...capabilities.contentPublishing, operations: ['posts.get'] } },
    'Content publishing requires a reviewed state-changing operation tool.',
  ],
  [
    { mediaUpload: { ...capabilities.mediaUpload, contentOperations: ['posts.get'] } },
    'Media uploads and content writes require a reviewed state-changing operation tool.',
  ],
  [
    { resourceDiscovery: { ...capabilities.resourceDiscovery, readOnly: false } },
    'resourceDiscovery must be reviewed as read-only.',
  ],
  [
    { resourceDiscovery: { ...capabilities.resourceDiscovery, contextFields: ['name'] } },
    'resource selection values.',
  ],
])('lets no write pass for a reviewed read: %#', (changes, message) => {
  // toThrow with a string looks for it anywhere in the message, so a case may give just the
  // telling part, as “resource selection values.” does.
  expect(() => validateExecutionPolicy(withCapabilities(changes))).toThrow(message);
});

// Reviewed operations alone are enough, but read-only tools alone are not: without operations,
// resource discovery becomes mandatory. The last step spells one address in two ways, with
// capitals and without the slash, and expects both to count as the same endpoint.
test('wants to know resources or operations of every endpoint, once', () => {
  const override = (address: string, known: object) => ({ endpoint: address, capabilities: known });
  const validate = (...providerCapabilityOverrides: unknown[]) =>
    validateExecutionPolicy({ ...executionPolicy, providerCapabilityOverrides });
  const operations = { operationTools: [rule] };
  expect(() => validate(override(endpoint, operations))).not.toThrow();
  expect(() => validate(override(endpoint, { readOnlyTools: ['search'] }))).toThrow(
    `provider capability ${endpoint} resourceDiscovery must be an object.`,
  );
  expect(() =>
    validate(override(endpoint, operations), override('https://MCP.tracker.example', operations)),
  ).toThrow(`Duplicate provider capability endpoint: ${endpoint}`);
});

test('shows the planner a copy of the installed policy, which nobody can change', () => {
  const prompt = executionPolicyPrompt();
  // Emptying the array works only because it is a copy; on the frozen original this assignment
  // would throw.
  prompt.genericRoutes.length = 0;
  expect(executionPolicyPrompt().genericRoutes).toEqual(executionPolicy.genericRoutes);
  expect(Object.isFrozen(executionPolicy.genericRoutes)).toBe(true);
});

// The refused texts are the empty one and those with a space, a double quote or a backslash.
test.each([
  ['https://www.googleapis.com/auth/drive', true],
  ['', false],
  ['a b', false],
  ['a"b', false],
  ['a\\b', false],
])('knows what may stand in a scope list: %j', (scope, expected) => {
  expect(isOAuthScopeToken(scope)).toBe(expected);
});
