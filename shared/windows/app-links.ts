// Links of the application's own scheme. Every parser takes any value and never fails.
import { BRAND_DOMAIN } from '../brand-config.ts';

export const ORVAN_AGENT_PROTOCOL = 'orvanta';
export const ORVAN_WORKFLOW_PROTOCOL = ORVAN_AGENT_PROTOCOL;

const AGENT_LINK_HOST = 'agents';
const WORKFLOW_LINK_HOST = 'workflows';

const PUBLIC_AGENT_ID_PATTERN = /^(orvanta|community)\.[a-z0-9][a-z0-9._-]{0,149}$/;
const ADMIN_TEST_ID_PATTERN = /^admin\.[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/;
const WORKFLOW_SLUG_PATTERN = /^[a-z0-9]+(-[a-z0-9]+)*$/;
const REFERRAL_CODE_PATTERN = /^[A-Za-z0-9_-]{1,512}$/;
const LONGEST_SLUG = 120;

/**
 * A segment of dots in a link. Parsing would resolve it, and the link would name something else than it seems
 * to.
 */
const DOT_SEGMENT = /(^|\/)(\.|%2e){1,2}(\/|$)/i;

export interface AgentDeepLink {
  readonly id: string;
  readonly url: string;
}

export interface WorkflowDeepLink {
  readonly slug: string;
  readonly url: string;
}

export interface ReferralDeepLink {
  readonly code: string;
}

export function isHomeDeepLink(value: unknown): boolean {
  const path = pathOfLink(value, 'home');
  return path === '' || path === '/';
}

export function parseAgentDeepLink(value: unknown): AgentDeepLink | undefined {
  const id = linkableAgentId(decodedSegment(value, AGENT_LINK_HOST));
  return id ? { id, url: agentDeepLink(id) } : undefined;
}

export function parseWorkflowDeepLink(value: unknown): WorkflowDeepLink | undefined {
  const slug = workflowSlug(decodedSegment(value, WORKFLOW_LINK_HOST));
  return slug ? { slug, url: `${ORVAN_WORKFLOW_PROTOCOL}://${WORKFLOW_LINK_HOST}/${slug}` } : undefined;
}

export function parseReferralDeepLink(value: unknown): ReferralDeepLink | undefined {
  const code = onlySegment(value, 'referral');
  return REFERRAL_CODE_PATTERN.test(code) ? { code } : undefined;
}

/** The link that opens an agent; empty for what is no id of a public agent or an administrator's test agent. */
export function agentDeepLink(agentId: unknown): string {
  const id = linkableAgentId(agentId);
  return id && `${ORVAN_AGENT_PROTOCOL}://${AGENT_LINK_HOST}/${id}`;
}

/** The web address at which a public agent is shared; empty for any other. */
export function agentShareUrl(agentId: unknown, domain = BRAND_DOMAIN): string {
  const id = publicAgentId(agentId);
  const host = folded(domain);
  return id && /^[a-z0-9.-]+$/.test(host)
    ? `https://${host}/agents/shared/?id=${encodeURIComponent(id)}`
    : '';
}

/** The id of a public agent, in lower case; empty for anything else. */
export function publicAgentId(value: unknown): string {
  const id = folded(value);
  return PUBLIC_AGENT_ID_PATTERN.test(id) ? id : '';
}

/** The name of a workflow in links, in lower case; empty for anything else. */
export function workflowSlug(value: unknown): string {
  const slug = folded(value);
  return slug.length <= LONGEST_SLUG && WORKFLOW_SLUG_PATTERN.test(slug) ? slug : '';
}

function linkableAgentId(value: unknown): string {
  return (
    publicAgentId(value) || (typeof value === 'string' && ADMIN_TEST_ID_PATTERN.test(value) ? value : '')
  );
}

const trimmed = (value: unknown) => (typeof value === 'string' ? value.trim() : '');
const folded = (value: unknown) => trimmed(value).toLowerCase();

/**
 * The path of one of the application's links. Undefined unless the link consists of our scheme, this host and a path,
 * and nothing else.
 */
function pathOfLink(value: unknown, host: string): string | undefined {
  const url = URL.parse(trimmed(value));
  if (url?.protocol !== `${ORVAN_AGENT_PROTOCOL}:` || url.hostname !== host) return undefined;
  return url.username || url.password || url.port || url.search || url.hash ? undefined : url.pathname;
}

function onlySegment(value: unknown, host: string): string {
  const [segment = '', ...more] = pathOfLink(value, host)?.split('/').filter(Boolean) ?? [];
  return more.length === 0 ? segment : '';
}

function decodedSegment(value: unknown, host: string): string {
  if (DOT_SEGMENT.test(trimmed(value))) return '';
  try {
    return decodeURIComponent(onlySegment(value, host));
  } catch {
    return '';
  }
}
