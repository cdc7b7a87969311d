/**
 * Whether this frame holds something that unloading would lose: input of the person's or, where it counts, running
 * media. A document too large to look through does. Only the answer leaves the frame.
 */
export function pageHasLiveState(includeMedia: boolean): boolean {
  const MOST_ELEMENTS = 10_000;
  const MOST_ROOTS = 128;
  const WITHOUT_INPUT = ['button', 'submit', 'reset', 'hidden', 'image'];

  function holdsInput(element: Element): boolean {
    if (element instanceof HTMLSelectElement) return holdsChoice(element);
    if (element instanceof HTMLTextAreaElement) return element.value !== '';
    if (element instanceof HTMLInputElement) {
      if (element.type === 'checkbox' || element.type === 'radio')
        return element.checked !== element.defaultChecked;
      return element.value !== '' && !WITHOUT_INPUT.includes(element.type);
    }
    return element instanceof HTMLElement && element.isContentEditable && element.textContent.trim() !== '';
  }

  /**
   * Whether a list holds another choice than the page gave it. One of one line that names no choice shows its
   * first option that can be chosen.
   */
  function holdsChoice({ options, multiple, size }: HTMLSelectElement): boolean {
    const all = [...options];
    if (multiple) return all.some((option) => option.selected !== option.defaultSelected);
    const named = all.filter((option) => option.defaultSelected);
    const first = size > 1 ? undefined : all.find((option) => !option.matches(':disabled'));
    return all.find((option) => option.selected) !== (named.at(-1) ?? first);
  }

  function isRunning(element: Element): boolean {
    if (!(element instanceof HTMLMediaElement)) return false;
    const tracks = element.srcObject instanceof MediaStream ? element.srcObject.getTracks() : [];
    return (!element.paused && !element.ended) || tracks.some((track) => track.readyState === 'live');
  }

  const roots: ParentNode[] = [document];
  let seen = 0;
  for (const root of roots) {
    const elements = root.querySelectorAll('*');
    seen += elements.length;
    if (seen > MOST_ELEMENTS) return true;
    for (const element of elements) {
      if (element.shadowRoot && roots.push(element.shadowRoot) > MOST_ROOTS) return true;
      if (holdsInput(element) || (includeMedia && isRunning(element))) return true;
    }
  }
  return false;
}
