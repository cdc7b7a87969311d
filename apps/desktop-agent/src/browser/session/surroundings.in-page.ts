/** What stands around the elements that a snapshot has numbered, in one document. */
export interface FrameSurroundings {
  /** Another one after every load. */
  readonly document: number;
  /** Its place in the tab's history, which it keeps when it gives itself another address, and its title. */
  readonly place: string;
  readonly url: string;
  /** How the references of its elements begin: "f2" in a frame, else "". */
  readonly prefix: string;
  readonly forms: readonly FormReading[];
  readonly unnamed: readonly UnnamedElement[];
  readonly editors: readonly Editor[];
  /** The fields for passwords. */
  readonly passwords: readonly string[];
  /** The fields for files, which a snapshot calls buttons. */
  readonly files: readonly string[];
  /** The lists to choose from. A snapshot calls one that shows several options at once no field. */
  readonly lists: readonly string[];
  readonly menus: readonly MenuPlace[];
  readonly left: readonly LeftField[];
}

/** A field that a snapshot has shown and that is hidden now, as on another tab of a form. It may still be sent. */
export interface LeftField {
  readonly reference: string;
  readonly label: string;
  readonly value: string;
  /** Without a name only a script can send it. */
  readonly isNamed: boolean;
}

/** Where an open menu is, as it doesn't say on what it was opened. */
export interface MenuPlace {
  readonly reference: string;
  /** In the window, and on the page. */
  readonly at: readonly (readonly [x: number, y: number])[];
}

export interface FormReading {
  readonly references: readonly string[];
  /** Null for a form around a whole page, as some servers write it. */
  readonly text: string | null;
  /** A digest of what it would send beside the fields that a snapshot numbers. */
  readonly unseen: string;
  /** What of it somebody has chosen by a press on these very words, such as a time. */
  readonly choices: readonly string[];
  /** The address that gets it. */
  readonly action: string;
}

/** Where an element stands for which a snapshot may have no line. */
export interface PlacedElement {
  readonly reference: string;
  /** What comes before it in the document, the nearest first. */
  readonly before: readonly string[];
  /** What it lies in, the nearest first. */
  readonly within: readonly string[];
}

/** Something without any text that a person can see, and may want pressed. */
export interface UnnamedElement extends PlacedElement {
  /** Its tag, id, classes and picture: "i.icon.trash". */
  readonly looks: string;
}

/** What a person writes in that is no form control, as the editors of mails, posts and documents are. */
export interface Editor extends PlacedElement {
  /** What the page calls it, if anything. */
  readonly label: string;
  /** The first ones in it. */
  readonly inside: readonly string[];
}

/**
 * Runs where the automation library keeps the number of each element that a snapshot has met, whether or not the
 * snapshot has a line for it.
 */
export function readSurroundings(isSecretField: (field: Element) => boolean): FrameSurroundings {
  const MOST_UNNAMED = 80;
  const CONTROLS = ['button', 'link', 'tab', 'menuitem', 'option', 'switch']
    .map((role) => `[role="${role}"]`)
    .concat('button, a[href], summary, label')
    .join();
  const referenceOf = (element: Element) =>
    (element as Element & { _ariaRef?: { ref: string } })._ariaRef?.ref ?? null;

  const elements: Element[] = [];
  function collect(root: ParentNode): void {
    for (const element of root.querySelectorAll('*')) {
      elements.push(element);
      if (element.shadowRoot) collect(element.shadowRoot);
    }
  }
  collect(document);

  function digest(text: string): string {
    let [one, other] = [0xdeadbeef, 0x41c6ce57];
    for (let index = 0; index < text.length; index++) {
      const code = text.charCodeAt(index);
      one = Math.imul(one ^ code, 2654435761);
      other = Math.imul(other ^ code, 1597334677);
    }
    return `${one >>> 0}-${other >>> 0}-${text.length}`;
  }

  const isShown = (field: Element) =>
    field.checkVisibility({ visibilityProperty: true }) && !field.closest('[aria-hidden="true"]');

  function readLeft(): LeftField[] {
    const FIELDS =
      'textarea, select, input:not([type="hidden"], [type="search"], [type="submit"], [type="button"])';
    return (elements as HTMLInputElement[]).flatMap((field) => {
      const reference = referenceOf(field);
      if (!reference || !field.matches(FIELDS) || field.checkVisibility({ visibilityProperty: true }))
        return [];
      const isTicked = field.type === 'checkbox' || field.type === 'radio';
      const { selectedOptions: chosen } = field as Element as Partial<HTMLSelectElement>;
      const value = chosen ? [...chosen].map((option) => option.text).join(', ') : field.value.trim();
      if (!value || (isTicked && !field.checked) || field.matches(':disabled') || isSecretField(field))
        return [];
      const label = labelOf(field) || field.name;
      const question =
        field.type === 'radio' && field.closest('fieldset')?.querySelector('legend')?.textContent?.trim();
      const told = question ? { label: question, value: label } : { label, value: isTicked ? 'Yes' : value };
      return [{ reference, ...told, isNamed: field.name !== '' }];
    });
  }

  function labelOf(field: HTMLInputElement): string {
    const ids = field.getAttribute('aria-labelledby')?.split(/\s+/) ?? [];
    const root = field.getRootNode() as Document | ShadowRoot;
    // A list in its label has its options there.
    const words = [...(field.labels ?? [])].flatMap((label) =>
      [...label.childNodes].map((node) => (node.contains(field) ? '' : node.textContent)),
    );
    const names = [
      ids.map((id) => root.getElementById(id)?.textContent).join(' '),
      field.ariaLabel,
      words.join(' '),
      field.title,
      field.placeholder,
    ];
    return names.map((name) => name?.replace(/\s+/g, ' ').trim()).find(Boolean) ?? '';
  }

  function readForms(): FormReading[] {
    const references = new Map<Element, string[]>();
    for (const element of elements) {
      const form = (element as HTMLInputElement).form ?? element.closest('form');
      const reference = form && referenceOf(element);
      if (reference) references.set(form, [...(references.get(form) ?? []), reference]);
    }
    // Sites renew these by themselves.
    const isToken = /token|nonce|csrf|xsrf|captcha|viewstate|timestamp|draft\w*id/i;
    return [...references].map(([element, inside]) => {
      const form = element as HTMLFormElement;
      const unseen = ([...form.elements] as HTMLInputElement[])
        // One that was shown keeps its number when its tab closes.
        .filter((field) => !(referenceOf(field) && isShown(field)) && !isToken.test(field.name ?? ''))
        .map(({ name, value, checked }) => [name, value, checked]);
      const address = ['action', 'method', 'target'].map((name) => form.getAttribute(name));
      const action = URL.parse(form.getAttribute('action') ?? '', document.baseURI)?.href ?? '';
      const isWholePage = form.querySelector('main, nav, aside') !== null;
      return {
        references: inside,
        text: isWholePage ? null : form.innerText,
        unseen: digest(JSON.stringify([unseen, address])),
        choices: findChoices(form),
        action,
      };
    });
  }

  /**
   * What was chosen in a form by its hidden fields. A bare number may be anything, and stand for any other
   * one that the page shows.
   */
  function findChoices(form: HTMLFormElement): string[] {
    const hidden = ([...form.elements] as HTMLInputElement[]).filter(({ type }) => type === 'hidden');
    const sought = new Set(hidden.map(({ value }) => value).filter((value) => /[^\d\s]/.test(value)));
    if (sought.size === 0) return [];
    const shown = [...form.querySelectorAll('*')].flatMap((element) => {
      const text = element.textContent?.trim() ?? '';
      return sought.has(text) && promiseOf(element) === 3 ? text : [];
    });
    return [...new Set(shown)];
  }

  /** The element that holds just a drawing. What is drawn with lines often has its name there. */
  function frameOfDrawing(drawing: Element): Element | null {
    let around = drawing.parentElement;
    while (around?.matches('i, span') && around.children.length === 1) {
      if (around.textContent?.trim() || around.getBoundingClientRect().width >= 64) return null;
      if (around.matches('[id], [class]')) return around;
      around = around.parentElement;
    }
    return null;
  }

  function looksOf(element: Element): string {
    const picture =
      element.querySelector('use')?.getAttribute('href') ??
      (element.matches('img') ? element : element.querySelector('img'))?.getAttribute('src') ??
      '';
    const inner = element.querySelector('i, svg, span');
    const name = (one: Element) =>
      [one.localName, one.id && `#${one.id}`, ...[...one.classList].map((word) => `.${word}`)].join('');
    const paint = element.getAttribute('fill');
    const around = element.matches('svg:not([id], [class])') && frameOfDrawing(element);
    return [
      around && name(around),
      name(element),
      paint && `fill ${paint}`,
      inner && name(inner),
      !picture.startsWith('data:') && picture.split(/[/#]/).pop()?.split('?')[0],
    ]
      .filter(Boolean)
      .join(' ')
      .slice(0, 120);
  }

  /** How likely it is that a person wants to press an element; zero for mere decoration. */
  function promiseOf(element: Element): number {
    const { width, height } = element.getBoundingClientRect();
    if (
      width < 4 ||
      height < 4 ||
      !element.checkVisibility({ opacityProperty: true, visibilityProperty: true })
    )
      return 0;
    const style = getComputedStyle(element);
    if (element.matches('button, a[href], [role], [tabindex], [onclick], [draggable="true"]')) return 3;
    const above = element.parentElement && getComputedStyle(element.parentElement).cursor;
    if (style.cursor === 'pointer' && above !== 'pointer') return 3;
    if (width > 200 || height > 200) return 0;
    const isDrawn = [element, '::before', '::after'].some((part) => {
      const { backgroundImage, maskImage, content } =
        typeof part === 'string' ? getComputedStyle(element, part) : style;
      return backgroundImage !== 'none' || maskImage !== 'none' || !/^(normal|none|"")$/.test(content);
    });
    if (isDrawn || element.matches('svg, img')) return 2;
    if (element instanceof SVGGeometryElement) return 1;
    const isMarked = element.id !== '' || element.classList.length > 0;
    return isMarked && (style.borderStyle !== 'none' || style.backgroundColor !== 'rgba(0, 0, 0, 0)') ? 1 : 0;
  }

  function isUnnamed(element: Element): boolean {
    // Signs that a font draws as icons say nothing.
    const words = element.textContent?.replace(/\p{Co}/gu, '').trim();
    if (!referenceOf(element) || words || element.shadowRoot) return false;
    if ((element as HTMLElement).isContentEditable) return false;
    if (element.matches('html, body, iframe, input, textarea, select, canvas, video, audio, hr, br'))
      return false;
    if ([...element.querySelectorAll('slot')].some((slot) => slot.assignedNodes().length > 0)) return false;
    if (element.matches('[aria-label], [aria-labelledby], [title], [alt]:not([alt=""])')) return false;
    // A small drawing is one thing, and so is a control with all that is in it.
    const isWhole = (one: Element) =>
      one.matches(CONTROLS) || (one.matches('svg') && one.getBoundingClientRect().width < 64);
    for (let above = element.parentElement; above; above = above.parentElement)
      if (isWhole(above)) return false;
    return isWhole(element) || ![...element.querySelectorAll('*')].some((inner) => promiseOf(inner) > 0);
  }

  function readUnnamed(): UnnamedElement[] {
    const found = elements.flatMap((element, index) => {
      const promise = isUnnamed(element) ? promiseOf(element) : 0;
      return promise > 0 ? [{ element, index, promise }] : [];
    });
    const enough =
      found.toSorted((one, other) => other.promise - one.promise)[MOST_UNNAMED - 1]?.promise ?? 0;
    return found
      .filter(({ promise }) => promise >= enough)
      .slice(0, MOST_UNNAMED)
      .map(({ element, index }) => ({ ...placeOf(element, index), looks: looksOf(element) }));
  }

  const known = (some: readonly Element[]) => some.map(referenceOf).filter((reference) => reference !== null);

  function placeOf(element: Element, index: number): PlacedElement {
    const within: Element[] = [];
    for (let above = element.parentElement; above; above = above.parentElement) within.push(above);
    const before = elements.slice(Math.max(0, index - 12), index).toReversed();
    return { reference: referenceOf(element)!, before: known(before), within: known(within) };
  }

  /** The editors of a page, each as a whole: its paragraphs are no editors of their own. */
  function readEditors(): Editor[] {
    const isEditable = (element: Element | null) =>
      element !== document.documentElement && (element as HTMLElement | null)?.isContentEditable === true;
    return elements.flatMap((element, index) => {
      const isWhole = isEditable(element) && !isEditable(element.parentElement);
      if (!isWhole || !referenceOf(element) || element.matches('input, textarea, select')) return [];
      const labelledBy = element.getAttribute('aria-labelledby')?.split(/\s+/) ?? [];
      const label =
        labelledBy.map((id) => document.getElementById(id)?.textContent ?? '').join(' ') ||
        (element.getAttribute('aria-label') ?? '');
      const inside = known([...element.querySelectorAll('*')].slice(0, 20));
      return { ...placeOf(element, index), label: label.trim().slice(0, 120), inside };
    });
  }

  function readMenus(): MenuPlace[] {
    return elements.flatMap((element) => {
      const reference = element.matches('[role="menu"]') && referenceOf(element);
      if (!reference) return [];
      const { x, y } = element.getBoundingClientRect();
      return [
        {
          reference,
          at: [
            [x, y],
            [x + scrollX, y + scrollY],
          ],
        },
      ];
    });
  }

  return {
    document: performance.timeOrigin,
    place: `${navigation.currentEntry?.key} ${document.title}`,
    url: document.URL,
    prefix: /^f\d+/.exec(elements.map(referenceOf).find(Boolean) ?? '')?.[0] ?? '',
    forms: readForms(),
    unnamed: readUnnamed(),
    editors: readEditors(),
    passwords: known(elements.filter((element) => element.matches('input[type="password" i]'))),
    files: known(elements.filter((element) => element.matches('input[type="file" i]'))),
    lists: known(elements.filter((element) => element instanceof HTMLSelectElement)),
    menus: readMenus(),
    left: readLeft(),
  };
}
