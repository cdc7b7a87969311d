/**
 * Keeps undoing within the field that has the keyboard. The engine undoes the page's last edit, wherever it was: in a
 * field that the person has left, nobody would see it happen, and what they type next would go there.
 */
export function keepUndoInField(page: Document): () => void {
  const listening = new AbortController();
  const look = (event: InputEvent) => {
    const isUndo = event.inputType === 'historyUndo' || event.inputType === 'historyRedo';
    if (isUndo && event.target !== page.activeElement) event.preventDefault();
  };
  page.addEventListener('beforeinput', look, { capture: true, signal: listening.signal });
  return () => listening.abort();
}
