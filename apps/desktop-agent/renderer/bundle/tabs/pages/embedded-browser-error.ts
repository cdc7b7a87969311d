import type { EmbeddedBrowserErrorFeature } from '../../../contracts/tabs/pages/browser-fallback.ts';
import { brandText } from '../../core/brand-text.ts';

const NETWORK_ERROR =
  /ERR_(?:INTERNET_DISCONNECTED|NAME_NOT_RESOLVED|CONNECTION_(?:REFUSED|RESET|CLOSED|TIMED_OUT|FAILED)|NETWORK_CHANGED|ADDRESS_UNREACHABLE|TIMED_OUT)/i;
const NETWORK_CHANGED = /ERR_NETWORK_CHANGED/i;

const DETAILS: readonly (readonly [reason: RegExp, detail: string])[] = [
  [/^$/, 'The site did not allow the embedded page to load.'],
  [
    NETWORK_CHANGED,
    'Your network connection changed while this page was loading. Check your connection, then try again.',
  ],
  [/ERR_CONNECTION_REFUSED/i, 'The site refused the connection. Check that it is running, then try again.'],
  [
    /ERR_NAME_NOT_RESOLVED/i,
    'The site address could not be found. Check your internet connection and the address, then try again.',
  ],
  [/ERR_UNSAFE_PORT/i, 'Browsers open no pages on this port. Check the number after the colon.'],
  [/ERR_CERT_/i, 'The site’s security certificate could not be verified.'],
  [
    /ERR_SSL_/i,
    'The site could not set up a secure connection. If it has none, begin its address with http://.',
  ],
  [
    /ERR_TOO_MANY_REDIRECTS/i,
    'The site keeps sending this page on from one address to the next. Clearing its site data may help.',
  ],
  // The engine keeps no answer to a form, and sends none again by itself.
  [/ERR_CACHE_MISS/i, 'This page was the answer to a form. Trying again sends the form once more.'],
  [
    /ERR_(?:PROXY|TUNNEL)_/i,
    'The proxy server of your network did not pass this page on. Try again in a moment.',
  ],
  [
    /ERR_HTTP_RESPONSE_CODE_FAILURE/i,
    'The site, or a proxy server on the way to it, refused to send this page.',
  ],
  [/ERR_EMPTY_RESPONSE/i, 'The site sent nothing back. Try again in a moment.'],
  [/ERR_CONNECTION_(?:RESET|CLOSED)/i, 'The site closed the connection. Try again in a moment.'],
  [/ERR_(?:CONNECTION_)?TIMED_OUT/i, 'The site took too long to answer. Try again in a moment.'],
  [
    /Error invoking remote method|orvan-browser:/i,
    '{{BRAND_NAME}} could not open this page. Try again in a moment.',
  ],
];

export const embeddedBrowserError: EmbeddedBrowserErrorFeature = {
  embeddedBrowserErrorTitle(reason = '', { online = navigator.onLine } = {}) {
    if (isOffline(reason, online)) return 'No internet connection';
    if (NETWORK_CHANGED.test(reason)) return 'Your connection was interrupted';
    return brandText('This page could not open inside {{BRAND_NAME}}');
  },
  embeddedBrowserErrorMessage(reason = '', { online = navigator.onLine } = {}) {
    if (isOffline(reason, online)) return 'Check your Wi-Fi or network connection, then try again.';
    const detail = DETAILS.find(([known]) => known.test(reason.trim()))?.[1];
    return detail ? brandText(detail) : reason.trim();
  },
  isNetworkError: (reason) => NETWORK_ERROR.test(reason),
};

/**
 * Whether the device is offline. What refuses a connection was reached, such as a server on this computer.
 */
function isOffline(reason: string, online: boolean): boolean {
  if (/ERR_CONNECTION_REFUSED/i.test(reason)) return false;
  return /ERR_INTERNET_DISCONNECTED/i.test(reason) || (!online && NETWORK_ERROR.test(reason));
}
