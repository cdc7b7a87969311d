// What an address tells of a sign-in.

function addressTest(hostLabels: string, words: string): (address?: string) => boolean {
  const label = new RegExp(`^(${hostLabels})$`, 'i');
  const part = new RegExp(`[/#](${words})([/?#]|$)`, 'i');
  return (address = '') => {
    const url = URL.parse(address);
    if (!url) return false;
    return (
      url.hostname.split('.').some((one) => label.test(one)) ||
      part.test(url.pathname + url.search + url.hash)
    );
  };
}

const SIGN_IN = 'login|signin|sign-in|sso';

/** Whether an address may be that of a sign-in. Only its page can tell: `/account/orders` is none. */
export const isAuthenticationPageUrl = addressTest(
  `${SIGN_IN}|accounts?|id|o?auth\\w*`,
  `${SIGN_IN}|accounts?|o?auth|authorize`,
);

/** Whether an address is plainly that of a sign-in, where the page itself can't tell, or is gone. */
export const isPlainlySignInUrl = addressTest(
  `${SIGN_IN}|accounts|o?auth\\d*`,
  `${SIGN_IN}|o?auth|authorize`,
);
