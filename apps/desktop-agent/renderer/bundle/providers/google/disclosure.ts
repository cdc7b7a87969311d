import { BRAND_DOMAIN, BRAND_NAME } from '#shared/brand-config.ts';

/** What a person is told before they connect their Google account. */
export const GOOGLE_DISCLOSURE = Object.freeze({
  use: `${BRAND_NAME} uses the Google Workspace content you authorize with AI services to complete your requests.`,
  limit: 'Connecting does not share your entire Google account with AI services.',
  link: { label: 'Review data use and deletion', href: `https://${BRAND_DOMAIN}/privacy/` },
});
