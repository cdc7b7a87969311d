import { BRAND_DOMAIN, BRAND_NAME, brand } from '#shared/brand-config.ts';
import { isEmailAddress } from '#shared/text/email-address.ts';

const LONGEST_ADDRESS = 254;

/** The `mailto:` address of a new message to support. */
export function supportMail(subject: string): string {
  return `mailto:${brand.supportEmail}?subject=${encodeURIComponent(subject.trim() || `${BRAND_NAME} support`)}`;
}

/** The `mailto:` address of an invitation; undefined when the friend's address is none. */
export function inviteMail(email: string, referralUrl: string): string | undefined {
  const address = email.trim().toLowerCase();
  if (address.length > LONGEST_ADDRESS || !isEmailAddress(address)) return undefined;
  const body = `I thought you might like ${BRAND_NAME}, an AI-first browser that helps get work done across your apps.\n\n${inviteLink(referralUrl)}`;
  const [to, subject, text] = [address, `Try ${BRAND_NAME}`, body].map(encodeURIComponent);
  return `mailto:${to}?subject=${subject}&body=${text}`;
}

/** The link of an invitation. Only one of our own is sent in the person's name. */
function inviteLink(referralUrl: string): string {
  const home = `https://${BRAND_DOMAIN}`;
  const url = URL.parse(referralUrl);
  const isOwn =
    url?.origin === home &&
    url.pathname === '/invite/' &&
    /^[\w-]{12}$/.test(url.searchParams.get('ref') ?? '');
  return isOwn ? url.href : `${home}/`;
}
