import type { BrowserAssistantSuggestions } from '#shared/policy/suggestions/browser-assistant-suggestions.ts';
import { browserPageSuggestions } from '#shared/policy/suggestions/browser-page-suggestions.ts';
import { isWebUrl } from '#shared/tabs/addresses.ts';
import type { ListedWorkflow, WorkflowGroup } from '#shared/workflows/contract.ts';
import type {
  FormKind,
  SuggestionChip,
  SuggestionsControllerFeature,
} from '../../../contracts/ask/suggestions.ts';
import type { ApiRequest } from '../../../contracts/globals/api.ts';
import { requestPolicy } from '../../../page/utilities/request-policy.ts';
import { brandText } from '../../core/brand-text.ts';
import { createPageMatching, workflowDomainMatchesPage } from '../../tasks/contract.ts';

/** What Ask suggests before its first question: for the site, for a form, and the automations that fit. */
export function createPageSuggestions(request: ApiRequest, now = Date.now): SuggestionsControllerFeature {
  const matching = createPageMatching(request, now);
  let groups: Promise<readonly WorkflowGroup[]> | undefined;

  /** The request for the policy. A new profile has none until somebody asks for one. */
  let policyRequested: Promise<unknown> | undefined;

  function workflowGroups(): Promise<readonly WorkflowGroup[]> {
    groups ??= request('/api/workflows')
      .then((response) => response.json())
      .then((answer) => (answer.ok ? answer.groups : []))
      .catch(() => []);
    return groups;
  }

  function workflowIsSuggestedForPage(
    { browserSuggestion }: ListedWorkflow,
    groupDomain = '',
    url: string,
  ): boolean {
    const { scope, domains = [] } = browserSuggestion ?? {};
    if (scope === 'any_page') return true;
    if (scope === 'content_page') return matching.pageLooksLikePublishableContent(url);
    return [...domains, groupDomain].some((site) => workflowDomainMatchesPage(site, url));
  }

  return {
    forgetWorkflows() {
      groups = undefined;
    },
    async browserAssistantSuggestionsForPage({ url, title, form }) {
      policyRequested ??= requestPolicy();
      await policyRequested;
      await matching.loadContentPageRules();
      const policy = matching.currentPolicy();
      if (!policy) return [];
      const page = browserPageSuggestions({ policy, url, title, brandName: brandText('{{BRAND_NAME}}') }).map(
        (suggestion): SuggestionChip => ({ ...suggestion, kind: 'page' }),
      );
      if (!isWebUrl(url)) return page;

      const workflows = (await workflowGroups())
        .flatMap(({ domain, workflows }) =>
          workflows.filter((one) => workflowIsSuggestedForPage(one, domain, url)),
        )
        .filter(({ command }) => command?.trim())
        .slice(0, policy.workflowLimit)
        .map(workflowChip);
      const chips = { application: formChips(policy, form), workflows, page };
      return policy.order.flatMap((group) => chips[group]).slice(0, policy.limit);
    },
  };
}

function workflowChip(workflow: ListedWorkflow): SuggestionChip {
  const label = workflow.browserSuggestion?.label?.trim() || workflow.name || workflow.command || '';
  return { kind: 'workflow', label, workflow };
}

function formChips(
  { application, form }: BrowserAssistantSuggestions,
  kind: FormKind | undefined,
): SuggestionChip[] {
  if (kind === 'application') return [{ kind, label: application.label, prompt: application.prompt }];
  if (kind === 'applicationWithoutResume') return [{ kind: 'resumeUpload', label: application.uploadLabel }];
  return kind && form ? [{ kind, ...form }] : [];
}
