/*
 * Picks the assistant suggestions for an address and fills their placeholders. The home address
 * has its own list; other addresses need http or https, and the first policy rule that fits host
 * and path supplies the list, with the generic one as the fallback. The chosen texts then go
 * through fill, which builds new suggestions and leaves the policy as it was.
 */
import { interpolateAgentText } from '../../agent-text.ts';
import { matchesDomain } from '../domain-rules.ts';
import type { AssistantSuggestion, BrowserAssistantSuggestions } from './browser-assistant-suggestions.ts';

interface Page {
  readonly policy: BrowserAssistantSuggestions;
  readonly url: string;
  readonly title?: string;
  readonly brandName?: string;
}

/** The suggestions for one page. The caller joins those of a web page with the other groups and cuts the whole. */
export function browserPageSuggestions({
  policy,
  url,
  title = '',
  brandName = '',
}: Page): AssistantSuggestion[] {
  if (/^orvanta:\/\/home\/?$/i.test(url)) {
    return policy.home
      .slice(0, policy.limit)
      .map((suggestion) => fill(suggestion, { BRAND_NAME: brandName }));
  }
  const page = URL.parse(url);
  // URL.parse gives null for text that is no address, and the optional chaining sends that the
  // same way as a file address: to an empty list.
  if (page?.protocol !== 'https:' && page?.protocol !== 'http:') return [];

  const host = page.hostname.toLowerCase().replace(/^www\./, '');
  // startsWith is true for an empty prefix, so a rule without a path fits the whole site.
  const rule = policy.rules.find(
    (candidate) => matchesDomain(host, candidate) && page.pathname.startsWith(candidate.pathPrefix ?? ''),
  );
  // Without a title this stays empty, so the title phrase drops out whole instead of leaving its
  // quotes behind.
  const shortTitle = title.trim().slice(0, 100);
  const facts = {
    host: host || policy.unknownHost,
    titleContext: shortTitle && interpolateAgentText(policy.titleContext, { title: shortTitle }),
    BRAND_NAME: brandName,
  };
  return (rule?.suggestions ?? policy.generic).map((suggestion) => fill(suggestion, facts));
}

function fill(
  { label, prompt, response }: AssistantSuggestion,
  facts: Readonly<Record<string, string>>,
): AssistantSuggestion {
  return {
    label: interpolateAgentText(label, facts),
    prompt: interpolateAgentText(prompt, facts),
    ...(response && {
      response: { kind: response.kind, markdown: interpolateAgentText(response.markdown, facts) },
    }),
  };
}
