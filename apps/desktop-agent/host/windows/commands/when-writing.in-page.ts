/**
 * Settles when the field is on screen and has the focus, and fails after a time. No event would tell: there is none
 * before the page has the keyboard.
 */
export function whenWriting(field: string, limitMs: number): Promise<void> {
  const end = performance.now() + limitMs;
  return new Promise((resolve, reject) => {
    function look(): void {
      const { activeElement } = document;
      if (activeElement?.matches(field) && activeElement.checkVisibility()) resolve();
      else if (performance.now() > end) reject(new Error(`Nobody writes in ${field}.`));
      else requestAnimationFrame(look);
    }
    look();
  });
}
