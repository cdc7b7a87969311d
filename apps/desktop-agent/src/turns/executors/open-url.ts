import { textOf } from '#shared/checks.ts';
import { parseWebUrl, plainHostname } from '#shared/web/web-url.ts';
import type { SiteAddresses } from '../../hosted/policy/site-urls.ts';
import type { ExecuteAction } from './action-executor.ts';

/** Has the page shown in a tab of the user's. What is no address is searched for. */
export function createOpenUrl({ googleSearchUrl }: Pick<SiteAddresses, 'googleSearchUrl'>): ExecuteAction {
  return async ({ action, parameters }) => {
    const wanted = textOf(parameters.url_or_query).trim();
    const page = parseWebUrl(wanted) ?? parseWebUrl(isHostName(wanted) ? `https://${wanted}` : null);
    const url = page?.href ?? (wanted && googleSearchUrl(wanted));
    if (!url) return { ok: false, action, needsUserInput: true, message: 'Which page should I open?' };

    const title = page ? plainHostname(page) : wanted;
    const message = page ? `Opening ${title}.` : `Searching the web for “${wanted}”.`;
    return { ok: true, action, url, title, message, verified: true, browserHandoff: { autoOpen: true } };
  };
}

const isHostName = (text: string) => /^[^\s/@]+\.\p{L}{2,}(?:[:/?#]\S*)?$/u.test(text);
