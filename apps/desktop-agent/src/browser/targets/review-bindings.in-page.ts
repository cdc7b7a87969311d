// The watches here live in one document. After a navigation, asking them fails.

type ReadLandmarks = typeof readLandmarks;

/** What tells one view of a page from another: its title, its headings and what is marked as current. */
export function readLandmarks(attributes: readonly string[]): string {
  const landmarks = 'h1, h2, h3, [role="heading"], [aria-current], [aria-selected="true"]';
  const described = [...document.querySelectorAll(landmarks)].map((element) => [
    element.tagName,
    element.textContent,
    attributes.map((name) => element.getAttribute(name)),
  ]);
  return JSON.stringify([document.title, described]);
}

export function watchControls(
  landmarks: ReadLandmarks,
  { protectedInputs, longestScope }: { protectedInputs: string; longestScope: number },
) {
  const controls = 'summary, button, input, select, textarea, a[href], [role], [tabindex], label';

  function readScope(scope: Element): string | null {
    const markup = scope.outerHTML;
    if (markup.length > longestScope || scope.querySelector(protectedInputs)) return null;
    const fields = [
      ...scope.querySelectorAll<HTMLInputElement>('input, textarea, select, [contenteditable]'),
    ];
    const values = fields.map((field) => [field.type, field.value, field.checked, field.ariaSelected]);
    return JSON.stringify(values) + markup;
  }

  /** Many controls share a scope, which is read and kept once for all of them. */
  function readControl(control: Element, scopes: Map<Element, string | null>) {
    const around = 'form, dialog, [role="dialog"], [role="alertdialog"], fieldset';
    const scope = control.closest(around) ?? control.parentElement;
    if (!control.isConnected || !scope) return null;
    if (!scopes.has(scope)) scopes.set(scope, readScope(scope));
    const scopeState = scopes.get(scope);
    if (!scopeState) return null;
    const labels = [...((control as HTMLInputElement).labels ?? [])];
    return { scopeState, own: [control, ...labels].map(({ outerHTML }) => outerHTML).join('\n') };
  }

  const view = () => landmarks(['aria-current', 'aria-selected']);
  const capturedView = view();
  const focused = document.activeElement;
  const scopes = new Map<Element, string | null>();
  const captured = new Map<Node, ReturnType<typeof readControl>>(
    [...document.querySelectorAll(controls)].map((control) => [control, readControl(control, scopes)]),
  );

  function isUnchanged(control: Node | null): boolean {
    const before = control && captured.get(control);
    if (!before || view() !== capturedView) return false;
    const now = readControl(control as Element, new Map());
    return now?.scopeState === before.scopeState && now.own === before.own;
  }

  return { isUnchanged, isFocusUnchanged: () => document.activeElement === focused && isUnchanged(focused) };
}

export function watchLinks() {
  const stateOf = (link: HTMLAnchorElement) => ({ link, markup: link.outerHTML, address: link.href });
  const captured = [...document.querySelectorAll<HTMLAnchorElement>('a[href]')].map(stateOf);
  const holds = ({ link, markup, address }: ReturnType<typeof stateOf>) =>
    link.isConnected &&
    link.outerHTML === markup &&
    link.href === address &&
    link.getClientRects().length > 0;

  return {
    /** Null for what is no link. */
    isUnchanged(node: Node): boolean | null {
      if (!(node instanceof Element && node.matches('a[href]'))) return null;
      return captured.some((state) => state.link === node && holds(state));
    },
    /** Null when no link had the address. */
    leadTo(url: string): boolean | null {
      const links = captured.filter(({ address }) => address === url);
      return links.length ? links.some(holds) : null;
    },
  };
}

export function watchPreparation(
  landmarks: ReadLandmarks,
  { elements, longestScope }: { elements: Node[]; longestScope: number },
) {
  function readField(node: Node): string | null {
    const field = node as HTMLInputElement;
    const around = 'form, dialog, [role="dialog"], [role="alertdialog"]';
    const scope = field.closest<HTMLElement>(around) ?? field.parentElement;
    if (!field.isConnected || !scope || scope.outerHTML.length > longestScope) return null;
    const ancestors = [];
    for (let above = scope.parentElement; above; above = above.parentElement) {
      ancestors.push([above.tagName, [...above.attributes].map(({ name, value }) => [name, value])]);
    }
    const labels = [...(field.labels ?? [])].map((label) => label.textContent);
    return JSON.stringify([scope.outerHTML, scope.innerText, ancestors, labels]);
  }

  if (elements.some((element) => element.ownerDocument !== document)) throw new Error('Another document.');
  const view = () => landmarks(['aria-label', 'aria-current', 'aria-selected']);
  const capturedView = view();
  const captured = elements.map(readField);

  return {
    bound: captured.map((state) => state !== null),
    isUnchanged: (index: number, element: Node) =>
      element === elements[index] && view() === capturedView && readField(element) === captured[index],
  };
}
