/** Whether the internal document at this address shows its own content, or nothing but its loading screen. */
export function isSafeToShow(loadUrl: string): boolean {
  const { orvantaDocument, orvantaRouteReady } = document.documentElement.dataset;
  if (location.href !== loadUrl) return false;
  if (orvantaRouteReady === 'true') return true;
  if (orvantaDocument !== 'preferences') return false;
  const loading = document.querySelector('.preferences-loading');
  return (
    loading !== null &&
    getComputedStyle(loading).position === 'fixed' &&
    getComputedStyle(document.body).visibility === 'hidden'
  );
}
