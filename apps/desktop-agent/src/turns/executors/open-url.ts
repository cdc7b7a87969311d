import { textOf } from '#shared/checks.ts';
import { namesLocalFile, parseWebUrl, plainHostname } from '#shared/web/web-url.ts';
import type { SiteAddresses } from '../../hosted/policy/site-urls.ts';
import { conversationSourceAt } from '../conversation/assistant-sources.ts';
import type { ExecuteAction } from './action-executor.ts';

/**
 * What is said of a file on this machine. The agent opens none in tabs, and no search engine is to hear of
 * them.
 */
export const LOCAL_FILE = 'Please open this file in a tab yourself, then ask me about it.';

/** Has the page shown in a tab of the user's. What is no address is searched for. */
export function createOpenUrl({ googleSearchUrl }: Pick<SiteAddresses, 'googleSearchUrl'>): ExecuteAction {
  return async ({ action, parameters, turn }) => {
    const source = conversationSourceAt(turn.conversationMessages, parameters.source_number);
    const wanted = source?.url ?? textOf(parameters.url_or_query).trim();
    const page = addressOf(wanted);
    if (namesLocalFile(wanted)) return { ok: false, action, needsUserInput: true, message: LOCAL_FILE };
    const url = page?.href ?? (wanted && googleSearchUrl(wanted));
    if (!url) return { ok: false, action, needsUserInput: true, message: 'Which page should I open?' };

    const title = page ? plainHostname(page) : wanted;
    const message = page ? `Opening ${title}.` : `Searching the web for “${wanted}”.`;
    return { ok: true, action, url, title, message, verified: true, browserHandoff: { autoOpen: true } };
  };
}

/** The web address that a text is or names by its host. Null for words. */
export function addressOf(given: unknown): URL | null {
  const text = textOf(given).trim();
  if (LOCAL_HOST.test(text)) return parseWebUrl(`http://${text}`);
  return parseWebUrl(text) ?? parseWebUrl(isHostName(text) ? `https://${text}` : null);
}

/** An address on this machine or beside it, where few sites have a certificate. */
const LOCAL_HOST =
  /^(?:(?:[\w-]+\.)*localhost|\d{1,3}(?:\.\d{1,3}){3}|\[[\da-f:]+\])(?::\d+)?(?:[/?#]\S*)?$/i;

const isHostName = (text: string) => /^[^\s/@]+\.\p{L}{2,}(?:[:/?#]\S*)?$/u.test(text);
