import { Globe } from 'lucide-preact';
import type { VNode } from 'preact';
import { isWithinDomain, parseWebUrl } from '#shared/web/web-url.ts';
import type { BrowserPageIdentityFeature, PageIdentity } from '../../../../contracts/tabs/chrome/toolbar.ts';
import { mountStore } from '../../../core/mount.tsx';

export type SiteIconKind = 'slack' | 'calendar' | 'gmail' | 'stripe' | 'jira' | 'web';

const JIRA_DOMAINS = ['atlassian.net', 'atlassian.com', 'jira.com'];
const NEW_TAB: PageIdentity = { url: '', title: 'New tab', domain: 'Enter a website' };

const SITE_ICONS: Readonly<Record<SiteIconKind, () => VNode>> = {
  web: () => <Globe size={16} />,
  slack: () => (
    <svg
      width="16"
      height="16"
      viewBox="0 0 24 24"
      stroke-width="4"
      stroke-linecap="round"
      aria-hidden="true"
    >
      <path d="M3 9h6M9 3v.1" stroke="#36c5f0" />
      <path d="M15 3v6M21 9h.1" stroke="#2eb67d" />
      <path d="M21 15h-6M15 21v.1" stroke="#ecb22e" />
      <path d="M9 21v-6M3 15h.1" stroke="#e01e5a" />
    </svg>
  ),
  calendar: () => (
    <svg width="16" height="16" viewBox="0 0 24 24" aria-hidden="true">
      <path d="M4 2h18v15l-5 5H2V4a2 2 0 0 1 2-2" fill="#4285f4" />
      <path d="M18 7h4v11h-4z" fill="#fbbc04" />
      <path d="M2 18h16v4H2z" fill="#34a853" />
      <path d="M18 18h4l-4 4z" fill="#ea4335" />
      <path d="M5.5 8H9l-2 2.5a2 2 0 1 1-1.5 3.5M12 9l2-1v7" fill="none" stroke="#fff" stroke-width="1.6" />
    </svg>
  ),
  gmail: () => (
    <svg
      width="16"
      height="16"
      viewBox="0 0 24 24"
      fill="none"
      stroke-width="4"
      stroke-linecap="round"
      aria-hidden="true"
    >
      <path d="M3 7v12" stroke="#4285f4" />
      <path d="M21 7v12" stroke="#34a853" />
      <path d="m21 6-4 3" stroke="#fbbc04" />
      <path d="m3 6 9 7 5-4" stroke="#ea4335" stroke-linejoin="round" />
    </svg>
  ),
  stripe: () => (
    <svg width="16" height="16" viewBox="0 0 24 24" aria-hidden="true">
      <rect width="24" height="24" rx="5" fill="#635bff" />
      <path
        d="M16 8c-3-1.5-7-1.5-7 1.2 0 3 6.5 2.3 6.5 5.5 0 2.8-4.5 3-7.5 1.2"
        fill="none"
        stroke="#fff"
        stroke-width="2.8"
      />
    </svg>
  ),
  jira: () => (
    <svg width="16" height="16" viewBox="0 0 24 24" aria-hidden="true">
      <path d="M12 1 1 12l11 11 3.5-3.5L8 12l7.5-7.5z" fill="#2684ff" />
      <path d="m12 23 11-11L12 1 8.5 4.5 16 12l-7.5 7.5z" fill="#0052cc" />
    </svg>
  ),
};

export function createPageIdentity(): BrowserPageIdentityFeature {
  const label = mountStore('browser-page-identity-root', NEW_TAB, (state) => (
    <PageIdentityLabel {...state} />
  ));
  return Object.freeze<BrowserPageIdentityFeature>({ patch: (identity) => void label.patch(identity) });
}

function siteIconKind(url: string): SiteIconKind {
  const host = parseWebUrl(url)?.hostname ?? '';
  if (isWithinDomain(host, 'slack.com')) return 'slack';
  if (host === 'calendar.google.com') return 'calendar';
  if (host === 'mail.google.com') return 'gmail';
  if (isWithinDomain(host, 'stripe.com')) return 'stripe';
  return JIRA_DOMAINS.some((domain) => isWithinDomain(host, domain)) ? 'jira' : 'web';
}

function PageIdentityLabel({ url, title, domain }: PageIdentity) {
  const kind = siteIconKind(url);
  return (
    <div className="browser-page-identity">
      <span className="browser-site-icon" data-site={kind} aria-hidden="true">
        {SITE_ICONS[kind]()}
      </span>
      <strong id="browser-panel-title" title={title}>
        {title}
      </strong>
      <small id="browser-panel-domain">{domain}</small>
    </div>
  );
}
