import type { FetchLike } from '@modelcontextprotocol/client';

import { membersOf, textOf } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';

export const GITHUB_WEB = 'https://github.com';
export const GITHUB_API = 'https://api.github.com';

const LONGEST_ERROR = 16_384;

/** Sends the device grant's token to GitHub's MCP server, and nowhere else. */
export function githubDeviceFetch(
  request: FetchLike,
  endpoint: string,
  token: () => Promise<string | null>,
): FetchLike {
  return async (url, init) => {
    if (new URL(url).origin !== new URL(endpoint).origin)
      throw new Error('GitHub MCP credentials cannot leave the reviewed server.');
    const accessToken = await token();
    if (!accessToken) {
      const { UnauthorizedError } = await import('@modelcontextprotocol/client');
      throw new UnauthorizedError();
    }
    const headers = new Headers(init?.headers);
    headers.set('authorization', `Bearer ${accessToken}`);
    const response = await request(url, { ...init, headers, redirect: 'error' });
    const { status } = response;
    if (status !== 403 && status !== 429) return response;
    const mcpFailureReason = await githubHttpFailureReason(response);
    const message =
      mcpFailureReason === 'rate_limited'
        ? 'GitHub requests are rate-limited.'
        : 'GitHub access is restricted.';
    throw Object.assign(new Error(message), { mcpFailureReason, status });
  };
}

/**
 * Why GitHub has refused a request. It says 403 both to too many requests and to missing rights. Uses the reply up.
 */
export async function githubHttpFailureReason(response: Response) {
  const { status, headers } = response;
  const message = await readMessage(response).catch(() => '');
  if (status === 429) return 'rate_limited';
  if (status === 401) return 'authentication';
  if (status !== 403) return 'provider_error';
  const isLimited =
    headers.has('retry-after') ||
    headers.get('x-ratelimit-remaining') === '0' ||
    /rate limit|abuse detection/i.test(message);
  return isLimited ? 'rate_limited' : 'provider_access_restricted';
}

async function readMessage({ body }: Response): Promise<string> {
  let bytes = Buffer.alloc(0);
  for await (const chunk of body ?? []) {
    bytes = Buffer.concat([bytes, chunk]);
    if (bytes.length >= LONGEST_ERROR) break;
  }
  return textOf(membersOf(parseJson(bytes.toString('utf8', 0, LONGEST_ERROR))).message);
}

/** A time limit that the caller's signal can cut short. */
export function within(ms: number, signal: AbortSignal | null | undefined): AbortSignal {
  return AbortSignal.any([AbortSignal.timeout(ms), ...(signal ? [signal] : [])]);
}
