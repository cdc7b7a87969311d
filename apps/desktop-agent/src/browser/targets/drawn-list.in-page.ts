/** What is chosen in a list behind one that the page draws itself, and null of a list that people use. */
export function chosenBehindDrawn(element: Element): number[] | null {
  const { selectedOptions, offsetWidth } = element as HTMLSelectElement;
  return offsetWidth > 2 ? null : [...(selectedOptions ?? [])].map(({ index }) => index);
}

/** Whether the drawn list follows what was just chosen behind it. If not, that is taken back: nobody would see it. */
export async function followsChoice(element: Element, before: readonly number[]): Promise<boolean> {
  const list = element as HTMLSelectElement;
  const drawn = (list.nextElementSibling ?? list.parentElement) as HTMLElement | null;
  const labels = [...list.selectedOptions].map(({ label }) => label.trim());
  for (let looks = 0; looks < 10; looks++) {
    if (labels.every((label) => drawn?.innerText.includes(label))) return true;
    await new Promise((resolve) => setTimeout(resolve, 50));
  }
  for (const option of list.options) option.selected = before.includes(option.index);
  for (const type of ['input', 'change']) list.dispatchEvent(new Event(type, { bubbles: true }));
  return false;
}
