// A tool of our own in front of those of GitHub's server, which has none that lists what the user's token reaches.
import * as v from 'valibot';

import { publicMcpFetch } from '#common/network/public-fetch.ts';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { isIntegerWithin, isOneOf, isRecord, textOf } from '#shared/checks.ts';
import { deepFreeze } from '#shared/deep-freeze.ts';
import type { McpToolResult, ProviderToolDescriptor } from '#shared/providers/tools.ts';
import { runtimeLog } from '../../runtime/runtime-log.ts';
import { mcpFailure } from '../client/failures.ts';
import { GITHUB_API, GITHUB_WEB, githubHttpFailureReason, within } from './requests.ts';

export const GITHUB_REPOSITORY_DISCOVERY_TOOL = 'orvanta_list_accessible_repositories';

const LAST_PAGE = 10_000;
const LARGEST_PAGE = 100;

export const githubRepositoryDiscoveryTool: ProviderToolDescriptor = deepFreeze({
  name: GITHUB_REPOSITORY_DISCOVERY_TOOL,
  title: 'Available GitHub projects',
  description:
    'List repositories available to the authenticated GitHub App user, including project names, descriptions, and verified owner/repository identifiers. No organization or repository input is required. Results include nextPage when more projects remain; page and perPage retrieve those pages.',
  inputSchema: {
    type: 'object',
    properties: {
      page: { type: 'integer', minimum: 1, maximum: LAST_PAGE },
      perPage: { type: 'integer', minimum: 1, maximum: LARGEST_PAGE },
    },
    additionalProperties: false,
  },
  annotations: { readOnlyHint: true, destructiveHint: false, idempotentHint: true, openWorldHint: true },
});

const Repository = v.pipe(
  v.object({
    id: v.pipe(v.number(), v.safeInteger(), v.minValue(1)),
    // The owner of a repository. Accounts that a company manages have "_" in their login.
    owner: v.object({ login: v.pipe(v.string(), v.regex(/^[\w-]{1,100}$/)) }),
    name: v.pipe(v.string(), v.regex(/^(?!\.\.?$)[\w.-]{1,100}$/)),
    full_name: v.string(),
    description: v.optional(v.unknown()),
  }),
  v.check(({ owner, name, full_name }) => full_name === `${owner.login}/${name}`),
);

export async function listAccessibleGitHubRepositories(
  token: string,
  args: unknown,
  signal?: AbortSignal | null,
): Promise<McpToolResult> {
  const { page, perPage } = readPage(args);
  const query = `affiliation=owner,collaborator,organization_member&per_page=${perPage}&page=${page}`;
  const response = await publicMcpFetch(`${GITHUB_API}/user/repos?${query}`, {
    headers: {
      'user-agent': BRAND_NAME,
      accept: 'application/vnd.github+json',
      authorization: `Bearer ${token}`,
      'x-github-api-version': '2022-11-28',
    },
    signal: within(30_000, signal),
  });
  if (!response.ok) {
    throw Object.assign(new Error('Could not list projects available to the GitHub connection.'), {
      status: response.status,
      mcpFailureReason: await githubHttpFailureReason(response),
    });
  }
  const listed: unknown = await response.json().catch(() => null);
  if (!Array.isArray(listed) || listed.length > perPage)
    throw new Error('GitHub returned an invalid project list.');

  const byId = new Map(listed.map(readRepository).map((repository) => [repository.id, repository]));
  // The address in the header is never asked: the token goes only where we send it.
  const hasMore = /(?:^|,)\s*<[^>]*>\s*;\s*rel="next"/.test(response.headers.get('link') ?? '');
  const data = { repositories: [...byId.values()], page, nextPage: hasMore ? page + 1 : null };
  return { isError: false, content: [{ type: 'text', text: JSON.stringify(data) }], structuredContent: data };
}

function readPage(args: unknown): { page: number; perPage: number } {
  if (!isRecord(args) || Object.keys(args).some((name) => name !== 'page' && name !== 'perPage')) {
    throw new Error('Project discovery accepts only pagination inputs.');
  }
  const { page = 1, perPage = LARGEST_PAGE } = args;
  if (!isIntegerWithin(page, 1, LAST_PAGE) || !isIntegerWithin(perPage, 1, LARGEST_PAGE))
    throw new Error('Invalid project discovery page.');
  return { page, perPage };
}

function readRepository(entry: unknown) {
  if (!v.is(Repository, entry)) throw new Error('GitHub returned an invalid project identity.');
  const { id, full_name, owner, name, description } = entry;
  return {
    id: String(id),
    full_name,
    owner: owner.login,
    repo: name,
    name,
    description: textOf(description).slice(0, 200),
    url: `${GITHUB_WEB}/${full_name}`,
  };
}

export function logDiscoveryFailure(error: unknown): void {
  const { status, mcpFailureReason } = mcpFailure(error);
  const isKnown = isOneOf(mcpFailureReason, [
    'authentication',
    'provider_error',
    'provider_access_restricted',
    'rate_limited',
  ]);
  const line = {
    event: 'github_project_discovery_failed',
    status: typeof status === 'number' ? status : null,
    reason: isKnown ? mcpFailureReason : 'invalid_response',
  };
  runtimeLog.event(line, 'warn');
}
