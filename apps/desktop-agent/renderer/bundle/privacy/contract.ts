export { CookieAgentPanel } from './agent-settings/cookie-agent-panel.tsx';
export { getCookieControlsStore } from './agent-settings/cookie-controls-store.ts';
export {
  type CookieNoticeState,
  createCookieNotices,
  NO_COOKIE_NOTICES,
} from './site-data/cookie-notices.ts';
export { CLOSED_SITE_DATA, createSiteData, NO_SITE_DATA, type SiteDataState } from './site-data/site-data.ts';
export { CookieAgentSiteControl, SiteDataRow, SiteDataView } from './site-data/site-data-views.tsx';
