// Where a page shows secrets. Both functions travel into pages as their source text.

/** A box in the viewport, in CSS pixels. */
export interface Place {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

/** All that the page shows as text, with what stands in its fields. */
export function readShownText(): string {
  const roots: (Document | ShadowRoot)[] = [document];
  const texts = [document.body?.innerText ?? ''];
  for (const root of roots) {
    for (const element of root.querySelectorAll<HTMLElement>('*')) {
      if (element.shadowRoot) {
        roots.push(element.shadowRoot);
        texts.push(
          ...[...element.shadowRoot.children].map((child) => (child as HTMLElement).innerText ?? ''),
        );
      }
      if (element.matches('input, textarea')) texts.push((element as HTMLInputElement).value);
    }
  }
  return texts.join('\n\n').slice(0, 200_000);
}

/** Fields for secrets with something readable in them, and these secrets wherever else they stand. */
export function findSecretPlaces(
  isSecretField: (field: Element) => boolean,
  secrets: readonly string[],
): { readonly width: number; readonly places: readonly Place[] } {
  const boxes: DOMRect[] = [];
  const roots: (Document | ShadowRoot)[] = [document];
  for (const root of roots) {
    for (const element of root.querySelectorAll('*')) {
      if (element.shadowRoot) roots.push(element.shadowRoot);
      if (!element.matches('input, textarea')) continue;
      const { value, type } = element as HTMLInputElement;
      const isSecret = secrets.some((secret) => value.includes(secret)) || isSecretField(element);
      if (value !== '' && type !== 'password' && isSecret) boxes.push(element.getBoundingClientRect());
    }
    const texts = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
    while (secrets.length > 0 && texts.nextNode()) {
      const text = texts.currentNode as Text;
      for (const secret of secrets) {
        for (
          let at = text.data.indexOf(secret);
          at >= 0;
          at = text.data.indexOf(secret, at + secret.length)
        ) {
          const range = document.createRange();
          range.setStart(text, at);
          range.setEnd(text, at + secret.length);
          boxes.push(...range.getClientRects());
        }
      }
    }
  }
  const places = boxes
    .filter(({ width, height }) => width > 0 && height > 0)
    .map(({ x, y, width, height }) => ({ x, y, width, height }));
  return { width: innerWidth, places };
}
