// biome-ignore-all lint/performance/useDomNodeTextContent: a step is about the text as the person sees it
import type { elementLabel } from '#shared/workflows/element-label.in-page.ts';
import type { RecordedTarget } from '#shared/workflows/recording.ts';

/** Says of an element all by which a replay may find it again, and nothing of what it holds. */
export function describeElement(
  nameOf: typeof elementLabel,
  element: Element,
): RecordedTarget & { readonly selectors: string[] } {
  const GENERATED = [
    /^\d*$|^:r[\w-]*:$|^[\da-f]{12,}$/i,
    /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i,
    /(^|[-_])(css|sc|jss|emotion)[-_]?[a-z\d]{5,}$/i,
  ];
  const isStable = (name: string) => name.length <= 128 && !GENERATED.some((form) => form.test(name.trim()));
  const isStableClass = (name: string) =>
    isStable(name) && name.length <= 80 && !/[\da-f]{8}|^_?[a-z\d]{6,}_[a-z\d]{5,}$/i.test(name);

  function rootsIn(root: ParentNode): ParentNode[] {
    const hosts = [...root.querySelectorAll('*')];
    return [root, ...hosts.flatMap(({ shadowRoot }) => (shadowRoot ? rootsIn(shadowRoot) : []))];
  }
  const roots = rootsIn(document);

  function isOnly(one: Element, selector: string): boolean {
    try {
      const matches = (one === frameElement ? rootsIn(one.ownerDocument) : roots).flatMap((root) => [
        ...root.querySelectorAll(selector),
      ]);
      return matches.length === 1 && matches[0] === one;
    } catch {
      return false;
    }
  }

  /** With `counted`, the path also tells how many stand beside it, and fits none once others have come. */
  function structuralPath(one: Element, longest = 12, counted = false): string {
    // Editors in a frame often let people write into the whole document, and keys go there where nothing else has them.
    if (one === document.body) return 'body';
    const path: string[] = [];
    for (
      let at: Element | null = one;
      at && at !== at.ownerDocument.body && path.length < longest;
      at = at.parentElement
    ) {
      const { localName } = at;
      const alike = [...(at.parentNode?.children ?? [])].filter((other) => other.localName === localName);
      const place = alike.indexOf(at);
      const left = counted && alike.length > 1 ? `:nth-last-of-type(${alike.length - place})` : '';
      if (left) counted = false;
      path.unshift(alike.length > 1 ? `${localName}:nth-of-type(${place + 1})${left}` : localName);
    }
    return path.join(' > ');
  }

  function selectorBy(one: Element, name: string, fits: (value: string) => boolean): string {
    const value = one.getAttribute(name);
    return value && fits(value) ? `${one.localName}[${name}="${value.replace(/["\\]/g, '\\$&')}"]` : '';
  }

  /** By what a part of an icon is drawn. */
  const picturesOf = (part: Element) => [
    ...['src', 'href', 'd'].map((name) => selectorBy(part, name, () => true)).filter(Boolean),
    ...[...part.classList].filter(isStableClass).map((name) => `.${CSS.escape(name)}`),
  ];

  /** The best first. Each matches the element alone. */
  function selectorsOf(one: Element): string[] {
    const tag = one.localName;
    const by = (name: string, fits: (value: string) => boolean) => selectorBy(one, name, fits);
    const id = one.getAttribute('id') ?? '';
    const classes = [...one.classList]
      .filter(isStableClass)
      .map((name) => `.${CSS.escape(name)}`)
      .slice(0, 4);
    const isShort = (selector: string) => selector !== '' && selector.length <= 500;
    const isOwn = (selector: string) => isShort(selector) && isOnly(one, selector);
    // In a toolbar that has got one more icon, another button has the place of one without a name.
    const isNameless = one.matches('button, [role="button"]') && !labelOf(one);
    const pictures = isNameless ? [...one.querySelectorAll('*')].flatMap(picturesOf) : [];
    const told = pictures.map((picture) => `${tag}:has(${picture})`).filter(isOwn);
    const place = told.length > 0 ? '' : structuralPath(one, 12, isNameless);
    const candidates = [
      ...['data-testid', 'data-test', 'data-qa', 'data-cy'].map((name) => by(name, () => true)),
      isStable(id) ? `#${CSS.escape(id)}` : '',
      by('name', isStable),
      ...told,
      ...classes.map((name) => tag + name),
      classes.length > 1 ? tag + classes.join('') : '',
      // A name with a count or an amount in it is another one tomorrow.
      ...['aria-label', 'title', 'placeholder'].map((name) =>
        by(name, (value) => !/[\d\p{Sc}]/u.test(value)),
      ),
      place,
      // The same path may lead to others further down.
      place && `body > ${place}`,
    ];
    const only = [...new Set(candidates)].filter(isOwn);
    if (only.length > 0) return only.slice(0, 10);
    const root = one.getRootNode();
    if (!(root instanceof ShadowRoot))
      return [`body > ${structuralPath(one, 100)}`].filter((path) => isShort(path) && isOnly(one, path));
    // Components that stand on the page several times are the same inside. A replay's selectors lead into them.
    const { host } = root;
    const inside = [...candidates, structuralPath(one, 100)].find((selector) => {
      const matches = selector
        ? [host, ...rootsIn(root)].flatMap((at) => [...at.querySelectorAll(selector)])
        : [];
      return matches.length === 1 && matches[0] === one;
    });
    const path = structuralPath(host);
    const outside = selectorsOf(host).map((selector) =>
      selector.endsWith(path) ? selector.replace(path, structuralPath(host, 12, true)) : selector,
    );
    return inside ? outside.map((selector) => `${selector} ${inside}`).filter(isShort) : [];
  }

  const isButtonInput = (one: Element) =>
    one.matches('input:is([type="submit" i], [type="button" i], [type="reset" i])');

  function roleOf(one: Element): string | undefined {
    const { localName, type } = one as HTMLInputElement;
    const ofInput =
      type === 'checkbox' || type === 'radio' ? type : isButtonInput(one) ? 'button' : 'textbox';
    return one.getAttribute('role') ?? { button: 'button', a: 'link', input: ofInput }[localName];
  }

  /** The AI is told it, so it says nothing of what the person typed. */
  const labelOf = (one: Element) =>
    // All words of a page are no name.
    one === document.body
      ? undefined
      : nameOf(one, { labels: true, typed: false }).slice(0, 160) || undefined;

  const identify = (one: Element) => ({
    selectors: selectorsOf(one),
    role: roleOf(one),
    label: labelOf(one),
  });
  const row = element.parentElement?.closest(
    '[role="listitem"], [role="row"], [role="article"], article, li, tr, fieldset',
  );
  const scope = row ? identify(row) : undefined;
  const own = identify(element);
  const isControl = element.matches('input, button');
  const { type, form = element.closest('form') } = element as HTMLInputElement;
  // A form's fields may be named like its properties, and then stand in their place.
  const ofForm = (name: string) => element.getAttribute(`form${name}`) ?? form?.getAttribute(name);

  return {
    selector: own.selectors[0] ?? '',
    ...own,
    pageUrl: location.href,
    // Another site's frame has an address of its own to be found by.
    frame: self === top ? undefined : ((frameElement && selectorsOf(frameElement)[0]) ?? 'iframe'),
    scope: scope && (scope.selectors.length > 0 || (scope.role && scope.label)) ? scope : undefined,
    control: {
      tag: element.localName,
      inputType: isControl ? type : undefined,
      autocomplete: element.getAttribute('autocomplete')?.slice(0, 80) || undefined,
      required: element.matches('[required], [aria-required="true"]') || undefined,
      submit: (form && isControl && (type === 'submit' || type === 'image')) || undefined,
      formMethod: form ? (ofForm('method') || 'get').toLowerCase() : undefined,
      formAction: form ? URL.parse(ofForm('action') ?? '', document.baseURI)?.href : undefined,
    },
  };
}
