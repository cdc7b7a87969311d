// How to get at a site or service that has no MCP server. The forms for keys, and where they are sent, are fixed
// here: skills and the hosted service only choose among them, and every hosted text is held to limits.
import * as v from 'valibot';

import { parsePublicUrl } from '#common/network/public-fetch.ts';
import { isOneOf, membersOf, textOf } from '#shared/checks.ts';
import {
  NATIVE_ACTIONS,
  type ServiceAccessGuide,
  type SiteApi,
  type SiteApiField,
  type SiteApiGuidance,
} from '#shared/providers/site-access.ts';
import { discoveryDomain } from '#shared/web/discovery-domain.ts';
import { isWithinDomain, parseSecureUrl } from '#shared/web/web-url.ts';
import type { CredentialAccess } from '../../hosted/credentials/credential-access.ts';
import type { LabelForService } from '../../hosted/policy/service-label.ts';
import type { ProviderCatalog } from '../neighbours.ts';
import type { AccessGuidance } from '../types.ts';
import type { HostedDiscovery } from './hosted-discovery.ts';

interface Adapter extends Pick<SiteApi, 'savePath' | 'scopeMode'> {
  /** A field with `originHostSuffix` is filled with the site's origin where that ends so. */
  readonly fields: readonly (SiteApiField & { readonly originHostSuffix?: string })[];
}

/** The adapters by credential service. */
const ADAPTERS = new Map<string, Adapter>([
  [
    'jira',
    {
      savePath: '/api/integrations/jira',
      scopeMode: 'unscoped',
      fields: [
        {
          name: 'siteUrl',
          label: 'Jira site URL',
          type: 'url',
          originHostSuffix: '.atlassian.net',
          placeholder: 'https://your-site.atlassian.net',
          helpText: 'Use the Jira Cloud site address that you see when you open a Jira project.',
        },
        { name: 'email', label: 'Atlassian account email', type: 'email' },
        { name: 'apiToken', label: 'API token', type: 'password', minLength: 12 },
      ],
    },
  ],
]);

const plainText = (longest: number) =>
  v.pipe(
    v.string(),
    v.maxLength(longest),
    v.regex(/\S/),
    v.check((text) => ![...text].some((sign) => sign < ' ' || sign === '<' || sign === '>')),
  );
const link = (parse: (value: string) => URL | null) =>
  v.pipe(
    v.string(),
    v.transform((text) => parse(text)?.href ?? ''),
    v.nonEmpty(),
  );
const listWithin = <Item extends v.GenericSchema>(item: Item, most: number) =>
  v.pipe(v.array(item), v.minLength(1), v.maxLength(most));

const ServiceName = plainText(80);
const Steps = listWithin(plainText(400), 6);
const WebsiteLink = link((text) => {
  const url = parseSecureUrl(text);
  return url && !url.port && !url.search ? url : null;
});
const PublicLink = link((text) => {
  const url = parsePublicUrl(text);
  return url && !url.search ? url : null;
});

const ApiGuidance = v.union([
  v.object({ available: v.literal(false) }),
  v.object({
    available: v.literal(true),
    title: plainText(100),
    url: PublicLink,
    linkLabel: plainText(80),
    steps: Steps,
    sources: listWithin(PublicLink, 3),
    checkedAt: v.optional(v.unknown()),
    expiresAt: v.optional(v.unknown()),
  }),
]);

const AccessGuide = v.object({
  id: plainText(80),
  label: plainText(80),
  connectionSummary: plainText(600),
  reviewedAt: v.string(),
  expiresAt: v.string(),
  website: v.object({
    url: WebsiteLink,
    documentationUrl: WebsiteLink,
    steps: Steps,
    unavailableHelp: plainText(600),
  }),
});

export function createAccessGuidance({
  hosted,
  catalog,
  credentials,
  labelForService,
  now = Date.now,
}: {
  readonly hosted: Pick<HostedDiscovery, 'fetchApiSetupGuidance' | 'fetchServiceAccessGuidance'>;
  readonly catalog: () => Pick<ProviderCatalog, 'loadSkills'>;
  readonly credentials: Pick<CredentialAccess, 'hasCredential' | 'getCredential' | 'getCredentialHealth'>;
  readonly labelForService: LabelForService;
  readonly now?: () => number;
}): AccessGuidance {
  async function discoverSiteApis(website: string): Promise<SiteApi[]> {
    const site = parseSecureUrl(website);
    if (!site || !discoveryDomain(site.origin)) return [];
    const coversSite = (domain: string) =>
      isWithinDomain(site.hostname, URL.parse(`https://${domain}`)?.hostname ?? '');

    const offered = new Map<string, Omit<SiteApi, 'credentialStatus'>>();
    for (const { api, provider, domains, executionPreference } of await catalog().loadSkills()) {
      const id = textOf(membersOf(api).credentialService);
      const adapter = ADAPTERS.get(id);
      if (!adapter || !executionPreference.includes('api') || !domains.some(coversSite)) continue;
      const fields = adapter.fields.map(({ originHostSuffix: suffix, ...field }) =>
        suffix
          ? { ...field, defaultValue: site.hostname.endsWith(suffix) && !site.port ? site.origin : '' }
          : field,
      );
      offered.set(id, {
        id,
        label: labelForService(provider || id),
        ...adapter,
        fields,
        authType: 'api_key',
        origin: site.origin,
      });
    }
    return Promise.all(
      [...offered.values()].map(async (api) => ({
        ...api,
        credentialStatus: await credentialStatus(api),
      })),
    );
  }

  async function credentialStatus({ id: service, fields }: Pick<SiteApi, 'id' | 'fields'>) {
    if (await credentials.hasCredential(service)) {
      const site = fields.find(({ defaultValue }) => defaultValue);
      const saved = site && membersOf(await credentials.getCredential(service).catch(() => null))[site.name];
      const savedFor = URL.parse(textOf(saved))?.origin ?? site?.defaultValue;
      return savedFor === site?.defaultValue ? 'configured' : 'other_site';
    }
    return credentials.getCredentialHealth(service) === 'reconnect_required'
      ? 'reconnect_required'
      : 'missing';
  }

  async function lookupSiteApiGuidance(input: unknown): Promise<SiteApiGuidance> {
    const { origin, id, ...rest } = membersOf(input);
    if (Object.keys(rest).length > 0)
      throw new Error('Only a website origin and installed adapter are allowed.');
    const api = (await discoverSiteApis(textOf(origin))).find((offered) => offered.id === id);
    if (!api) throw new Error('This site has no installed API adapter.');
    const guidance = v.safeParse(
      ApiGuidance,
      await hosted.fetchApiSetupGuidance(textOf(discoveryDomain(api.origin)), api.scopeMode),
    );
    if (!guidance.success) throw new Error('Invalid API setup guidance from backend.');
    return guidance.output;
  }

  async function lookupServiceAccessGuidance(service: string): Promise<ServiceAccessGuide | null> {
    if (!v.is(ServiceName, service)) return null;
    const { guide } = await hosted.fetchServiceAccessGuidance(service);
    const { success, output } = v.safeParse(AccessGuide, guide);
    if (!success || !(Date.parse(output.reviewedAt) <= now() && now() < Date.parse(output.expiresAt)))
      return null;
    const { requiresDocumentSource, nativeAction } = membersOf(guide);
    return {
      ...output,
      ...(requiresDocumentSource === true && { requiresDocumentSource }),
      ...(isOneOf(nativeAction, NATIVE_ACTIONS) && { nativeAction }),
    };
  }

  return Object.freeze({ discoverSiteApis, lookupSiteApiGuidance, lookupServiceAccessGuidance });
}
