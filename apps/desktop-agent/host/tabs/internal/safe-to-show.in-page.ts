/**
 * Whether the internal document at this address shows its own content, or nothing but its loading screen. Of a page that
 * isn't there any more the server has only a few plain words.
 */
export function isSafeToShow(loadUrl: string): boolean | 'missing' {
  const { orvantaDocument, orvantaRouteReady } = document.documentElement.dataset;
  if (location.href !== loadUrl) return false;
  if (document.contentType === 'text/plain') return 'missing';
  if (orvantaRouteReady === 'true') return true;
  if (orvantaDocument !== 'preferences') return false;
  const loading = document.querySelector('.preferences-loading');
  return (
    loading !== null &&
    getComputedStyle(loading).position === 'fixed' &&
    getComputedStyle(document.body).visibility === 'hidden'
  );
}
