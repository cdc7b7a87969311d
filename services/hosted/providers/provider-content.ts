// The display wording of providers, and the signed recipes for their websites.
import { createHash } from 'node:crypto';

import type { ChartmogulLabelFormat } from '#shared/providers/chartmogul-format.ts';
import { INSTALLED_JIRA_EXECUTION_FORMAT, type JiraDisplayFormat } from '#shared/providers/jira-format.ts';
import type { SignedRecipe } from '#shared/providers/recipe-risk.ts';
import type { RequireAccess } from '../accounts/require-access.ts';
import type { Signer } from '../configuration/signing.ts';
import { accept } from '../http/replies.ts';
import type { Routes } from '../http/route.ts';

const { lookup, projects } = INSTALLED_JIRA_EXECUTION_FORMAT.skills;

const JIRA: JiraDisplayFormat = {
  version: 1,
  skills: {
    lookup: { ...lookup, name: 'Look up Jira issues' },
    projects: { ...projects, name: 'List Jira projects' },
  },
};

const CHARTMOGUL: ChartmogulLabelFormat = {
  version: 2,
  labels: {
    mrr: 'MRR',
    paid_subscribers: 'Paid subscribers',
    new_business_mrr: 'New business MRR',
    net_mrr_movement: 'Net MRR movement',
    new_business_customers: 'New customers',
  },
};

const RECIPES: readonly Omit<SignedRecipe, 'signature'>[] = [
  {
    id: 'github.notifications',
    provider: 'github',
    version: 1,
    domains: ['github.com'],
    risk: 'navigation',
    steps: [
      { op: 'goto', purpose: 'Open the notifications', url: 'https://github.com/notifications' },
      { op: 'extract_text', purpose: 'Read what is waiting' },
    ],
    provenance: { source: 'orvan_reviewed', publishedAt: '2026-01-01T00:00:00Z' },
    runtimeCompatibility: { min: 'desktop-0.0.0' },
  },
];

export function signedRecipes({ sign }: Signer): SignedRecipe[] {
  return RECIPES.map((recipe) => ({ ...recipe, signature: sign(recipe) }));
}

export function formatRoutes(requireAccess: RequireAccess): Routes {
  const serve = (provider: string, format: { readonly version: number }) =>
    requireAccess((request) => {
      const etag = `"${createHash('sha256').update(JSON.stringify(format)).digest('hex').slice(0, 16)}"`;
      const headers = { etag, 'cache-control': 'private, max-age=3600, stale-while-revalidate=86400' };
      if (request.headers['if-none-match'] === etag) return { status: 304, headers };
      return { ...accept({ provider, version: format.version, format }), headers };
    });
  return {
    'GET /config/v1/provider/jira': serve('jira', JIRA),
    'GET /config/v2/provider/chartmogul': serve('chartmogul', CHARTMOGUL),
  };
}
