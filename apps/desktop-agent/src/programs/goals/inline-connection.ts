// An API that the user named in a message, with its secret. The AI proposes how to reach it, but can add nothing.

import type { AIReply } from '#shared/ai/replies/replies.ts';
import { textOf } from '#shared/checks.ts';
import { oneLine } from '#shared/text/one-line.ts';
import type { Reason } from '#shared/turns/reasons.ts';
import { policyUnavailable } from '../../hosted/policy/product-policy.ts';
import type { InlineExecutionContext } from '../../turns/redaction/inline-secrets.ts';
import { distinctPrefixes, httpsOrigin, isPathPrefix } from '../requests/providers.ts';

/**
 * Checks how the planner wants to reach an API that was typed into a message. Throws for an origin, a path or a way
 * to send the secret that the user did not give.
 */
export function validateInlineApiConnectionPlan(
  plan: AIReply<'planInlineApiConnection'>,
  { credential, urls }: InlineExecutionContext,
) {
  if (!credential) throw new Error('The inline API credential is missing.');
  if (plan.needs_input) {
    return {
      ok: false,
      reason: 'api_connection_details_required' satisfies Reason,
      message: safeInlineApiSetupQuestion(plan.question),
    } as const;
  }
  const origin = httpsOrigin(plan.base_url)?.origin;
  if (!origin) throw new Error('The AI-derived API origin is invalid.');
  const suppliedPaths = urls.flatMap((text) => {
    // The mark that ends a sentence is no part of its address.
    const url = URL.parse(text.replace(/[.,;:!?)]+$/, ''));
    return url?.origin === origin ? url.pathname : [];
  });
  if (suppliedPaths.length === 0) throw new Error('The AI-derived API origin was not supplied by the user.');

  const scheme = textOf(plan.auth_scheme).toLowerCase();
  if (scheme !== credential.scheme)
    throw new Error('The AI-derived authentication scheme was not supplied by the user.');
  if (scheme === 'header' && textOf(plan.auth_header_name).trim().toLowerCase() !== credential.headerName) {
    throw new Error('The AI-derived API-key header was not supplied by the user.');
  }
  if (scheme === 'unspecified') throw new Error('The API authentication scheme is missing or unsupported.');

  const pathPrefixes = distinctPrefixes(plan.allowed_path_prefixes);
  if (pathPrefixes.length === 0) throw new Error('The AI-derived API path boundary is missing.');
  if (!pathPrefixes.every(isPathPrefix)) throw new Error('The AI-derived API path boundary is invalid.');
  const isSupplied = (prefix: string) =>
    suppliedPaths.some((path) => path === '/' || `${path}/`.startsWith(prefix));
  if (!pathPrefixes.every(isSupplied))
    throw new Error('The AI-derived API path boundary was not supplied by the user.');

  const id = providerId(plan.provider_id);
  const label = textOf(plan.provider_label).trim() || id;
  const apiContext = {
    name: `${label} HTTPS API`,
    requestShape: 'api.request({ method, path, query?, body? })',
  };
  return {
    ok: true,
    credential,
    providerDefinition: { id, label, baseUrl: origin, pathPrefixes, apiContext },
  } as const;
}

function providerId(name: unknown): string {
  const id = textOf(name || 'provider')
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '_')
    .replace(/^_|_$/g, '');
  return (/^[a-z]./.test(id) ? id : `api_${id}`).slice(0, 60);
}

function safeInlineApiSetupQuestion(text: unknown): string {
  const question = oneLine(text);
  if (question.length >= 8 && question.length <= 280 && !/[\p{Cc}\u202a-\u202e\u2066-\u2069]/u.test(question))
    return question;
  throw policyUnavailable('Refresh API setup guidance and try again.');
}
