import { matchesDomain } from '#shared/policy/domain-rules.ts';
import {
  type BrowserAssistantSuggestions,
  validateBrowserAssistantSuggestions,
} from '#shared/policy/suggestions/browser-assistant-suggestions.ts';
import { createSingleFlight } from '#shared/single-flight.ts';
import { isWithinDomain, plainHostname } from '#shared/web/web-url.ts';
import type { ListedWorkflow } from '#shared/workflows/contract.ts';
import type { ApiRequest } from '../../../contracts/globals/api.ts';

const LONGEST_KEPT_MS = 60_000;
const PAUSE_AFTER_FAILURE_MS = 10_000;

/** Says which saved workflows and skills are offered beside a web page. */
export function createPageMatching(apiRequest: ApiRequest, now = Date.now) {
  let policy: BrowserAssistantSuggestions | undefined;
  let expiresAt = 0;
  let pausedUntil = 0;

  const currentPolicy = () => (now() < expiresAt ? policy : undefined);

  const loadContentPageRules = createSingleFlight(async (): Promise<void> => {
    if (currentPolicy() || now() < pausedUntil) return;
    try {
      const answer = await (await apiRequest('/api/config/browser-suggestions')).json();
      if (!answer.ok || !Number.isFinite(answer.expiresAt) || answer.expiresAt <= now()) {
        throw new Error('Eligibility policy unavailable.');
      }
      policy = validateBrowserAssistantSuggestions(answer.policy);
      expiresAt = Math.min(answer.expiresAt, now() + LONGEST_KEPT_MS);
    } catch {
      policy = undefined;
      pausedUntil = now() + PAUSE_AFTER_FAILURE_MS;
    }
  });

  function pageLooksLikePublishableContent(address: string): boolean {
    const page = URL.parse(address);
    const rules = currentPolicy()?.contentPageRules;
    if (!rules || !page || !/^https?:$/.test(page.protocol)) return false;
    const host = plainHostname(page);
    return rules.some((rule) => matchesDomain(host, rule) && page.pathname.startsWith(rule.pathPrefix));
  }

  function workflowMatchesComposerPage(workflow: ListedWorkflow, address: string): boolean {
    const { contextUrl, browserStartUrl, recording, domain, browserSuggestion } = workflow;
    const context = contextUrl || browserStartUrl || recording?.startUrl || domain || '';
    const sites = [context, ...(browserSuggestion?.domains ?? [])];
    if (sites.some((site) => workflowDomainMatchesPage(site, address))) return true;
    if (browserSuggestion?.scope === 'any_page') return true;
    if (browserSuggestion?.scope === 'content_page') return pageLooksLikePublishableContent(address);
    return Boolean(workflow.browserContextInput);
  }

  function skillMatchesComposerPage(
    skill: { readonly domains?: readonly string[] },
    address: string,
    workflow: ListedWorkflow | null | undefined,
  ): boolean {
    const sites = skill.domains?.filter((site) => site.trim()) ?? [];
    if (sites.length > 0) return sites.some((site) => workflowDomainMatchesPage(site, address));
    return workflow ? workflowMatchesComposerPage(workflow, address) : false;
  }

  return Object.freeze({
    loadContentPageRules,
    currentPolicy,
    pageLooksLikePublishableContent,
    workflowMatchesComposerPage,
    skillMatchesComposerPage,
  });
}

/** Whether a page lies within a site, which may be written as a domain or as an address. */
export function workflowDomainMatchesPage(site: string, address: string): boolean {
  const page = URL.parse(address);
  const domain = site
    .trim()
    .toLowerCase()
    .replace(/^https?:\/\//, '')
    .replace(/[/?#].*/s, '')
    .replace(/^www\./, '');
  return page !== null && domain.includes('.') && isWithinDomain(plainHostname(page), domain);
}
