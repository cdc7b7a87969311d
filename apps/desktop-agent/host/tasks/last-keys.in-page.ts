/**
 * Keys that were pressed just before are still on their way through the page. It notes each change of what is written in
 * its name, so nothing is on its way any more once that stays the same.
 */
export function lastKeysTaken(quietMs: number): Promise<void> {
  return new Promise((done) => {
    let before: string | undefined;
    function look(): void {
      const isWritten = !document.activeElement?.matches('input, textarea') || window.name === before;
      before = window.name;
      if (isWritten) done();
      else setTimeout(look, quietMs);
    }
    look();
  });
}
