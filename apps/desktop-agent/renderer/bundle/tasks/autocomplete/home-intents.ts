import { plainHostname } from '#shared/web/web-url.ts';
import type { WebsiteSuggestion } from '../../../contracts/core/orvan-dialog.ts';
import type { AutocompleteItem } from '../../../contracts/tasks/composer/composer-autocomplete.ts';
import { withoutCredentials } from '../../../page/utilities/typed-login.ts';
import { chatGptQuestionUrl, webSearchUrl } from '../../../page/utilities/url-utils.ts';
import { brandText } from '../../core/brand-text.ts';

/** What the text on Home may mean, the likeliest first: that is what Enter does. */
export function homeIntentChoices(
  text: string,
  navigationUrl: string,
  suggestions: readonly WebsiteSuggestion[],
): AutocompleteItem[] {
  if (!text) return [];
  const description = `“${withoutCredentials(text)}”`;
  const onTheWeb: AutocompleteItem[] = [
    { kind: 'search', id: 'home-search', label: 'Search Google', description, value: webSearchUrl(text) },
    {
      kind: 'url',
      id: 'home-chatgpt',
      icon: 'chat',
      label: 'Ask ChatGPT',
      description,
      value: chatGptQuestionUrl(text),
    },
  ];
  const ask: AutocompleteItem = {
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
  return (navigationUrl ? [...distinct, ask] : [ask, ...distinct]).map((row) => ({
    ...row,
    homeIntent: true,
  }));
}

function directRow(address: string): AutocompleteItem[] {
  const url = openable(address, /^(https?|orvanta):$/);
  if (!url) return [];
  const rest = url.pathname + url.search + url.hash;
  const label = `Open ${plainHostname(url)}`;
  return [{ kind: 'url', id: 'home-direct', label, description: rest === '/' ? '' : rest, value: address }];
}

function siteRow({ url, title, detail = '', source, faviconUrl }: WebsiteSuggestion): AutocompleteItem[] {
  if (!openable(url, /^https?:$/)) return [];
  // A site that is only being typed isn't asked for its icon.
  const iconUrl = source === 'direct' ? undefined : faviconUrl;
  return [
    { kind: 'url', id: `home-site:${url}`, label: title || url, description: detail, value: url, iconUrl },
  ];
}

function openable(address: string, schemes: RegExp): URL | null {
  const url = URL.parse(address);
  return url && schemes.test(url.protocol) && !url.username && !url.password ? url : null;
}
