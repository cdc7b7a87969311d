/**
 * Settles when the window's page has brought the tab on screen that a key has asked for. True when the person writes
 * in this page there, and not in the tab's own.
 */
export function whenTabIsChosen(limitMs: number): Promise<boolean> {
  const end = performance.now() + limitMs;
  return new Promise((resolve) => {
    function look(): void {
      const isOver = !document.body.hasAttribute('data-choosing-tab') || performance.now() > end;
      if (isOver) resolve(document.activeElement?.matches(':read-write') === true);
      else requestAnimationFrame(look);
    }
    look();
  });
}
