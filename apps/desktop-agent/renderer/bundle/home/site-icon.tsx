import type { ComponentChildren } from 'preact';
import { useState } from 'preact/hooks';
import { parseWebUrl } from '#shared/web/web-url.ts';
import { classNames } from '../core/controls/class-names.ts';
import './site-icon.css';

export interface SiteIcons {
  readonly iconUrl: string;
  readonly fallbackIconUrl: string;
}

const FAVICON_SERVICE = 'https://www.google.com/s2/favicons';
const OWN_MACHINE = /^(?:127\.|0\.0\.0\.0$)/;
/**
 * Hosts that no outside service knows: addresses, and names that are reserved or lead into a private network.
 */
const NOT_PUBLIC =
  /^[\d.]+$|(?:^|\.)(?:localhost|local|internal|lan|home|home\.arpa|fritz\.box|test|invalid|example|example\.(?:com|net|org))$/;

/** The site's own icon, and then what a public service has for it. That learns only the site's origin. */
export function savedAppIconUrls(site: {
  readonly url?: string;
  readonly domain?: string;
  readonly faviconUrl?: string;
}): SiteIcons {
  const url = parseWebUrl(site.url || `https://${site.domain}`);
  if (!url?.hostname.includes('.') || OWN_MACHINE.test(url.hostname))
    return { iconUrl: '', fallbackIconUrl: '' };
  const ownIcon = parseWebUrl(site.faviconUrl)?.href;
  if (NOT_PUBLIC.test(url.hostname)) return { iconUrl: ownIcon ?? '', fallbackIconUrl: '' };
  return {
    iconUrl: ownIcon ?? `${url.origin}/favicon.ico`,
    fallbackIconUrl: `${FAVICON_SERVICE}?domain_url=${encodeURIComponent(url.origin)}&sz=64`,
  };
}

/** The first of a site's icons that loads. Until one has, its initial on a colour of its own, or the children. */
export function SavedAppIcon({
  iconUrl,
  fallbackIconUrl,
  title,
  children,
}: SiteIcons & { readonly title: string; readonly children?: ComponentChildren }) {
  const [failed, setFailed] = useState<readonly string[]>([]);
  const [loaded, setLoaded] = useState('');
  const address = [iconUrl, fallbackIconUrl].find((candidate) => candidate && !failed.includes(candidate));
  const letters = [...title.trim()];
  const hue = letters.reduce((sum, letter) => (sum * 31 + letter.charCodeAt(0)) % 360, 0);
  return (
    <span
      className={classNames('saved-app-icon', address === loaded && 'has-favicon')}
      style={{ '--hue': hue }}
      aria-hidden="true"
    >
      {address !== loaded && (children ?? <span data-drawn-text={letters[0]?.toUpperCase() ?? 'A'} />)}
      {address && (
        <img
          key={address}
          src={address}
          alt=""
          loading="lazy"
          draggable={false}
          referrerpolicy="no-referrer"
          onLoad={() => setLoaded(address)}
          onError={() => setFailed([...failed, address])}
        />
      )}
    </span>
  );
}
