// Some servers sign users in through two tools of their own, in place of OAuth.
import { parsePublicUrl } from '#common/network/public-fetch.ts';
import { isRecord, listOf } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import type { ProviderConnection } from '#shared/providers/connection.ts';
import type { McpToolResult, ProviderToolDescriptor, ProviderToolResult } from '#shared/providers/tools.ts';
import { discoveryDomain } from '#shared/web/discovery-domain.ts';
import { textsOfResult } from '../client/sanitize.ts';

export const LOGIN_TOOL = 'login';
export const PROBE_TOOL = 'get_profile';

/** Whether a server has the two tools by which one signs in, and neither needs an argument. */
export function hasToolLoginProtocol(tools: readonly ProviderToolDescriptor[]): boolean {
  return [LOGIN_TOOL, PROBE_TOOL].every((wanted) => {
    const tool = tools.find(({ name }) => name === wanted);
    return tool !== undefined && listOf(tool.inputSchema.required).length === 0;
  });
}

/** The sign-in link that may be shown. No other one ever is. */
export function publicAuthorizationUrl(value: unknown): string | undefined {
  return parsePublicUrl(value)?.href;
}

/** The first link in the login tool's result that leads to the site or to its server's domain. */
export function toolLoginUrl(
  result: McpToolResult | undefined,
  { domain, endpoint }: Pick<ProviderConnection, 'domain' | 'endpoint'>,
): string | undefined {
  if (!result || result.isError) return undefined;
  const candidates = [
    result.structuredContent?.authorizationUrl,
    result.structuredContent?.authorization_url,
    ...result.content.flatMap((item) =>
      item.type === 'text' ? (item.text.match(/https:\/\/[^\s<>"')\]]*/g) ?? []) : item.uri,
    ),
  ];
  const allowed = [domain, discoveryDomain(endpoint)];
  return candidates
    .map(publicAuthorizationUrl)
    .find((link) => link && allowed.includes(discoveryDomain(link)));
}

/** Whether the probe tool knew a user. */
export function profileProbeSucceeded({ result }: ProviderToolResult): boolean {
  if (!result || result.isError) return false;
  return [result.structuredContent, ...textsOfResult(result).map(parseJson)].some(
    (profile) => isRecord(profile) && Object.keys(profile).length > 0 && !profile.error,
  );
}
