const running = new WeakSet<Element>();

/** Does the work of a pressed element, unless an earlier press on it still does. */
export function pressOnce(element: Element, work: () => unknown): void {
  if (running.has(element)) return;
  running.add(element);
  Promise.resolve()
    .then(work)
    .catch(reportError)
    .finally(() => running.delete(element));
}
