/**
 * Waits until the page has taken the last keys. Those that were pressed just before are still on their way through it.
 * It notes each change of what is written in its name, so nothing is on its way any more once that stays the same. What
 * it saves a moment after the last key is saved at once when the event is told, which is cancelled as long as that goes
 * on.
 */
export function lastKeysTaken(saveTyped: string, quietMs: number): Promise<void> {
  return new Promise((done) => {
    let before: string | undefined;
    function look(): void {
      const isWritten = !document.activeElement?.matches('input, textarea') || window.name === before;
      before = window.name;
      if (isWritten && window.dispatchEvent(new Event(saveTyped, { cancelable: true }))) done();
      else setTimeout(look, quietMs);
    }
    look();
  });
}
