import type { ConsentWorld, Quarantine } from './marks.ts';

/**
 * Hides overlays that look like a notice the moment they show, so that nobody sees a banner that is about to be
 * answered. They keep their place in the layout. Frames of the protected origins are a sign-in, and stay.
 */
export function installQuarantine(protectedOrigins: readonly string[]): void {
  const MIN_PARAGRAPH = 30;
  const MAX_NOTICE_CONTROLS = 12;
  const MAX_SCANNED = 4000;
  const MAX_NODES = 2000;
  const MAX_ANCESTORS = 12;
  const MAX_INERT = 200;
  const FAILSAFE_MS = 15_000;
  const INERT_WINDOW_MS = 1500;
  const RESCAN_MS = 60;
  /** How soon after a press something opens that the person asked for. */
  const ANSWER_MS = 1000;
  const MARK = 'data-orvanta-quarantined';
  const DIALOG = '[role=dialog], [role=alertdialog], [aria-modal=true], dialog';
  const PRESSABLE = `button, [role=button], [role=link], [role=switch], a[href],
    input[type=button i], input[type=submit i], input[type=checkbox i]`;
  const CHROME = ['nav', 'header', 'main', 'aside']
    .concat(
      ['navigation', 'banner', 'main', 'menubar', 'menu', 'toolbar', 'search', 'complementary'].map(
        (role) => `[role=${role}]`,
      ),
    )
    .join();
  const MENU = 'nav, [role=navigation], [role=menubar]';
  const CREDENTIAL = `input[type=password i], input[autocomplete~=username i], input[autocomplete~=current-password i],
    input[autocomplete~=one-time-code i], input[autocomplete~=webauthn i]`;
  const PRESSES = ['pointerdown', 'click', 'keydown'];
  const SILENT = 'script, style, noscript, template';

  const world = globalThis as ConsentWorld;
  if (world.__orvantaQuarantine) return;

  const held = new Set<Element>();
  const scrims = new Set<HTMLElement>();
  const exempted = new WeakSet<Element>();
  const watched = new Set<Document | ShadowRoot>();
  /** The elements that were made inert since we look, and when. */
  const locked: { readonly element: Element; readonly at: number }[] = [];
  const lockedBefore = new Set(document.querySelectorAll('[inert]'));
  let firstHeldAt: number | undefined;
  let pressedAt = Number.NEGATIVE_INFINITY;

  // A rule of ours, so that a banner which rewrites its own style stays hidden; stronger than whatever shows it. It clips,
  // because the page's own hiding and its animations must go on as usual, and can still be seen from inside.
  const sheet = new CSSStyleSheet();
  const hidden = `[${MARK}]:not(#a#a#a)`;
  sheet.replaceSync(`
    ${hidden}, ${hidden} :is(dialog, [popover]) { clip-path: inset(100%) !important; pointer-events: none !important; }
    ${hidden}::backdrop, ${hidden} ::backdrop { display: none !important; }`);

  function parentOf(element: Element): Element | null {
    const root = element.parentElement ? undefined : element.getRootNode();
    return root instanceof ShadowRoot ? root.host : element.parentElement;
  }
  function isInside(element: Element, outer: (ancestor: Element) => boolean): boolean {
    for (let at: Element | null = element; at; at = parentOf(at)) if (outer(at)) return true;
    return false;
  }
  /** All elements below a node. Of a large page only the beginning. */
  const elementsOf = (root: ParentNode): Element[] =>
    Array.prototype.slice.call(root.querySelectorAll('*'), 0, MAX_SCANNED);
  const isRoot = (element: Element) => element === document.body || element === document.documentElement;

  /** An element's content through open shadow roots, as far as it is worth looking. */
  function* contentOf(element: Element): Generator<Node> {
    const waiting: Node[] = [element];
    for (let visited = 0; waiting.length > 0 && visited <= MAX_NODES; visited++) {
      const node = waiting.pop() as Node;
      if (node !== element) yield node;
      waiting.push(...[...node.childNodes].reverse());
      if (node instanceof Element && node.shadowRoot)
        waiting.push(...[...node.shadowRoot.childNodes].reverse());
    }
  }
  const elementsIn = (element: Element, selector: string) =>
    [...contentOf(element)].filter(
      (node): node is Element => node instanceof Element && node.matches(selector),
    );
  const textsIn = (element: Element) =>
    [...contentOf(element)]
      .filter((node): node is Text => node instanceof Text && !node.parentElement?.matches(SILENT))
      .map(({ data }) => data.replace(/\s+/g, ' ').trim());

  function addressOf(frame: Element): string {
    return frame.hasAttribute('srcdoc') ? 'about:srcdoc' : (frame as HTMLIFrameElement).src;
  }
  const originOf = (address: string) => URL.parse(address)?.origin;

  function isSignIn(element: Element): boolean {
    const isProtected = (frame: Element) => protectedOrigins.includes(originOf(addressOf(frame)) ?? '');
    return (
      [element, ...elementsIn(element, 'iframe')].some(
        (frame) => frame.matches('iframe') && isProtected(frame),
      ) || elementsIn(element, CREDENTIAL).length > 0
    );
  }

  function isOverlay(element: Element): boolean {
    if (element.matches(DIALOG)) return true;
    const { position } = getComputedStyle(element);
    // A tall sticky element is content that stays while the person scrolls.
    return (
      position === 'fixed' ||
      (position === 'sticky' && element.getBoundingClientRect().height <= innerHeight / 4)
    );
  }

  function isNotice(element: Element): boolean {
    const { width, height } = element.getBoundingClientRect();
    // Another site's frame can't be looked into.
    if (element.matches('iframe')) return width >= innerWidth / 2 && height >= 80;
    const controls = elementsIn(element, PRESSABLE).length;
    if (controls === 0 || controls > MAX_NOTICE_CONTROLS) return false;
    if (element.matches(CHROME) || elementsIn(element, MENU).length > 0) return false;
    // What opens after a notice was held is taken to belong to it.
    return (
      textsIn(element).some(({ length }) => length >= MIN_PARAGRAPH) ||
      (held.size > 0 && element.matches(DIALOG))
    );
  }

  /** Dims the page behind a notice. */
  function isScrim(element: Element): element is HTMLElement {
    if (!(element instanceof HTMLElement) || isRoot(element) || element.matches('iframe')) return false;
    if (getComputedStyle(element).position !== 'fixed') return false;
    const { width, height } = element.getBoundingClientRect();
    return (
      width >= 0.8 * innerWidth &&
      height >= 0.8 * innerHeight &&
      elementsIn(element, `iframe, ${PRESSABLE}`).length === 0 &&
      textsIn(element).join('').length < 20
    );
  }

  function hold(element: Element): void {
    firstHeldAt ??= performance.now();
    held.add(element);
    element.setAttribute(MARK, '1');
  }

  function holdScrim(element: Element): void {
    if (held.has(element) || exempted.has(element) || !isScrim(element)) return;
    scrims.add(element);
    hold(element);
  }

  function exempt(element: Element): void {
    exempted.add(element);
    for (const one of [...held]) {
      const belongs =
        isInside(element, (ancestor) => ancestor === one) ||
        isInside(one, (ancestor) => ancestor === element);
      if (!belongs) continue;
      held.delete(one);
      exempted.add(one);
      one.removeAttribute(MARK);
    }
  }

  function consider(element: Element): void {
    const isHeld = held.has(element);
    if (!isHeld && (isRoot(element) || exempted.has(element) || !isOverlay(element))) return;
    if (isSignIn(element)) {
      if (isHeld) exempt(element);
      return;
    }
    if (isHeld) {
      // The page took the mark away.
      if (!element.hasAttribute(MARK)) element.setAttribute(MARK, '1');
      return;
    }
    if (isInside(element, (ancestor) => held.has(ancestor))) return;
    if (held.size > 0 && isScrim(element)) holdScrim(element);
    if (held.has(element) || !isNotice(element)) return;
    // A closed dialog is looked at again when it opens, perhaps by a press.
    if (!element.checkVisibility({ visibilityProperty: true })) return;
    if (held.size === 0 && performance.now() - pressedAt < ANSWER_MS) return void exempted.add(element);
    hold(element);
    for (const other of elementsOf(document.body)) holdScrim(other);
  }

  function scan(element: Element): void {
    consider(element);
    for (const inside of elementsOf(element)) {
      consider(inside);
      if (inside.shadowRoot) watch(inside.shadowRoot);
    }
  }

  const observer = new MutationObserver((changes) => {
    const changed = new Set<Element>();
    for (const { type, attributeName, target, addedNodes } of changes) {
      const element = target instanceof ShadowRoot ? target.host : target;
      if (!(element instanceof Element)) continue;
      if (attributeName === 'inert') {
        if (element.hasAttribute('inert') && locked.length < MAX_INERT)
          locked.push({ element, at: performance.now() });
        continue;
      }
      if (type === 'childList') for (const node of addedNodes) if (node instanceof Element) scan(node);
      changed.add(element);
    }
    // What is filled in later can make a notice of a container that was seen before.
    const around = new Set<Element>();
    for (const element of changed)
      for (
        let at: Element | null = element, steps = 0;
        at && !isRoot(at) && steps <= MAX_ANCESTORS;
        at = parentOf(at), steps++
      )
        around.add(at);
    for (const element of around) consider(element);
  });

  function watch(root: Document | ShadowRoot): void {
    if (watched.has(root)) return;
    watched.add(root);
    root.adoptedStyleSheets = [...root.adoptedStyleSheets, sheet];
    observer.observe(root, {
      childList: true,
      subtree: true,
      attributes: true,
      attributeFilter: ['class', 'style', 'hidden', 'open', 'aria-hidden', 'inert', MARK],
    });
    for (const element of root.children) scan(element);
  }

  /** Looks for new shadow roots: no mutation tells of one that an element gets later. */
  function findRoots(): void {
    for (const root of [...watched])
      for (const { shadowRoot } of elementsOf(root)) if (shadowRoot) watch(shadowRoot);
  }

  function releaseLocks(prompt: Element): void {
    if (firstHeldAt === undefined) return;
    const since = firstHeldAt - INERT_WINDOW_MS;
    const unlock = (element: Element) => {
      const isAround =
        isInside(prompt, (ancestor) => ancestor === element) ||
        isInside(element, (ancestor) => ancestor === prompt);
      if (element.isConnected && !isAround) element.removeAttribute('inert');
    };
    for (const { element, at } of locked) if (at >= since) unlock(element);
    if (!isInside(prompt, (ancestor) => ancestor.matches(DIALOG))) return;
    // The site may have locked its page for this prompt before we began to look.
    for (let at: Element | null = prompt; at; at = parentOf(at))
      for (const beside of at.parentNode?.children ?? []) if (lockedBefore.has(beside)) unlock(beside);
  }

  function pressed({ isTrusted }: Event): void {
    if (isTrusted) pressedAt = performance.now();
  }

  function release(): void {
    observer.disconnect();
    for (const type of PRESSES) removeEventListener(type, pressed, true);
    clearInterval(rescan);
    clearTimeout(failsafe);
    for (const root of watched)
      root.adoptedStyleSheets = root.adoptedStyleSheets.filter((one) => one !== sheet);
    for (const element of held) element.removeAttribute(MARK);
    held.clear();
  }

  world.__orvantaQuarantine = {
    release,
    exempt,
    exemptFrame(address) {
      for (const frame of [...held].filter((element) => element.matches('iframe'))) {
        const own = addressOf(frame);
        // After a redirect only the origin may be the same.
        if (own === address || (originOf(own) !== 'null' && originOf(own) === originOf(address)))
          exempt(frame);
      }
    },
    hideScrims() {
      for (const scrim of scrims)
        if (scrim.isConnected && held.has(scrim)) scrim.style.setProperty('display', 'none', 'important');
    },
    releaseLocks,
    get held() {
      return held.size;
    },
  } satisfies Quarantine;
  for (const type of PRESSES) addEventListener(type, pressed, true);
  // A page must never stay hidden, whatever becomes of us.
  const failsafe = setTimeout(release, FAILSAFE_MS);
  const rescan = setInterval(findRoots, RESCAN_MS);
  watch(document);
}
