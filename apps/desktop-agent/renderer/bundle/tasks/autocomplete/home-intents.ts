import { plainHostname } from '#shared/web/web-url.ts';
import type { WebsiteSuggestion } from '../../../contracts/core/orvan-dialog.ts';
import type { AutocompleteItem } from '../../../contracts/tasks/composer/composer-autocomplete.ts';
import { withoutCredentials } from '../../../page/utilities/typed-login.ts';
import { chatGptQuestionUrl, webSearchUrl } from '../../../page/utilities/url-utils.ts';
import { brandText } from '../../core/brand-text.ts';

/** More than the widest row shows. */
const MOST_SHOWN = 300;

/** What the text on Home may mean, the likeliest first: that is what Enter does. */
export function homeIntentChoices(
  text: string,
  navigationUrl: string,
  suggestions: readonly WebsiteSuggestion[],
): AutocompleteItem[] {
  if (!text) return [];
  const description = `“${withoutCredentials(text).slice(0, MOST_SHOWN)}”`;
  // The values are getters, so an address is made only for the row that is chosen. It leaves out the secrets in the text,
  // and to find those with every letter that is typed would take too long.
  const onTheWeb: AutocompleteItem[] = [
    {
      homeIntent: true,
      kind: 'search',
      id: 'home-search',
      label: 'Search Google',
      description,
      get value() {
        return webSearchUrl(text);
      },
    },
    {
      homeIntent: true,
      kind: 'url',
      id: 'home-chatgpt',
      icon: 'chat',
      label: 'Ask ChatGPT',
      description,
      get value() {
        return chatGptQuestionUrl(text);
      },
    },
  ];
  const ask: AutocompleteItem = {
    homeIntent: true,
    kind: 'ask',
    id: 'home-ask',
    label: brandText('Ask {{BRAND_NAME}}'),
    description: 'Answers and tasks',
    value: text,
  };
  const direct = directRow(navigationUrl);
  const ranked = suggestions.flatMap((found) => (found.source === 'search' ? onTheWeb : siteRow(found)));
  const places = [...direct, ...(ranked.some(({ kind }) => kind === 'search') ? [] : onTheWeb), ...ranked];
  const keyOf = (row: AutocompleteItem) => (onTheWeb.includes(row) ? row.id : URL.parse(row.value)?.href);
  const distinct = places.filter(
    (row, index) => places.findIndex((one) => keyOf(one) === keyOf(row)) === index,
  );
  return navigationUrl ? [...distinct, ask] : [ask, ...distinct];
}

function directRow(address: string): AutocompleteItem[] {
  const url = openable(address, /^(https?|orvanta):$/);
  if (!url) return [];
  const rest = url.pathname + url.search + url.hash;
  const label = `Open ${plainHostname(url)}`;
  const description = rest === '/' ? '' : rest;
  return [{ homeIntent: true, kind: 'url', id: 'home-direct', label, description, value: address }];
}

function siteRow({ url, title, detail = '', source, faviconUrl }: WebsiteSuggestion): AutocompleteItem[] {
  if (!openable(url, /^https?:$/)) return [];
  // A site that is only being typed isn't asked for its icon.
  const iconUrl = source === 'direct' ? undefined : faviconUrl;
  return [
    {
      homeIntent: true,
      kind: 'url',
      id: `home-site:${url}`,
      label: title || url,
      description: detail,
      value: url,
      iconUrl,
    },
  ];
}

function openable(address: string, schemes: RegExp): URL | null {
  const url = URL.parse(address);
  return url && schemes.test(url.protocol) && !url.username && !url.password ? url : null;
}
