/** Settles when the page's search field is there and has the focus. What it holds is selected: typing begins anew. */
export function beginSearch(limitMs: number): Promise<void> {
  const end = performance.now() + limitMs;
  return new Promise((resolve, reject) => {
    function look(): void {
      const fields = document.querySelectorAll<HTMLInputElement>('input[type="search"]');
      const field = [...fields].find((one) => one.checkVisibility());
      field?.focus({ preventScroll: true });
      if (field && field === document.activeElement) {
        field.select();
        resolve();
      } else if (performance.now() > end) reject(new Error('The page has no search field.'));
      else requestAnimationFrame(look);
    }
    look();
  });
}
