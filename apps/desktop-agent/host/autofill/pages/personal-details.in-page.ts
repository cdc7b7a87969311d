import type { isByAutomation } from '#shared/browser/automation-input.ts';
import type { PageConnection } from '#shell/types/index.ts';

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

export type DetailsChannel =
  `orvan-browser-page:${'autofill-control' | 'autofill-open' | 'personal-details' | 'remember-form-url'}`;

/**
 * Asks the host for a value when the person turns to a field, and fills in the one that they chose. It never sees the
 * others. It also tells which addresses they type.
 *
 * Runs in every frame of websites as source text, unseen by them.
 */
export function offerPersonalDetails(
  host: PageConnection<DetailsChannel>,
  isShown: (field: Element) => boolean,
  isAgents: typeof isByAutomation,
): void {
  const CHANNEL = 'orvan-browser-page:';
  const TYPES = 'text email url tel textarea number date month select-one'.split(' ');
  /** Fields in which the arrow keys do nothing that anybody would miss. */
  const SINGLE_LINES = 'text email url tel'.split(' ');
  const CREDENTIALS = ['username', 'current-password', 'new-password', 'one-time-code'];
  const OWN_CHOICES = 'select, [role="combobox"], [aria-autocomplete="list"], [aria-autocomplete="both"]';
  const LONGEST_URL = 1_000;
  const TYPING_PAUSE_MS = 120;

  if (location.protocol !== 'https:' || origin === 'null') return;

  /** The field whose request is open. */
  let suggesting: Field | undefined;
  /** The list is there, and the arrow keys are its own. */
  let isOpen = false;
  /**
   * The field for whose list the person's last key was, an arrow key. Enter means that list then, also while it is still
   * coming, and when something else has closed it since: the page would send its form.
   */
  let chosenFor: Field | undefined;
  /** That key has called the list, and it will be asked for as soon as the one before has gone. */
  let isCalled = false;
  /** The Enter that is held down was not for the page. */
  let hasTakenEnter = false;
  /** Where the arrow keys lead in a list that is still coming. */
  const moves: string[] = [];
  /** The person has turned to something else: the list is on its way out, or goes as soon as it comes. */
  let isDismissed = false;
  let lastRequest = Promise.resolve();
  let typing = 0;
  /** The last key was Tab, and no field has been entered with it yet. */
  let tabbed = false;
  /** The mouse was last pressed by an agent. */
  let isAgentsPress = false;
  const typedIn = new WeakSet<Element>();

  const control = (action: string) => host.request(`${CHANNEL}autofill-control`, action).catch(() => false);
  /**
   * Closes the list. Only this frame's own can be closed from here, so there is nothing to tell without a
   * request.
   */
  function dismiss(): void {
    if (!suggesting || isDismissed) return;
    isDismissed = true;
    void control('dismiss');
  }
  host.on(`${CHANNEL}autofill-open`, () => {
    if (isDismissed) void control('dismiss');
    else isOpen = suggesting !== undefined;
    for (const move of moves.splice(0)) if (isOpen) void control(move);
  });

  const isField = (node: unknown): node is Field =>
    node instanceof HTMLInputElement ||
    node instanceof HTMLTextAreaElement ||
    node instanceof HTMLSelectElement;
  /** The field of an event, to be asked while that is under way: afterwards it has forgotten its path. */
  const fieldOf = (event: Event) => event.composedPath().find(isField);

  function focusedElement(): Element | null {
    let element = document.activeElement;
    while (element?.shadowRoot?.activeElement) element = element.shadowRoot.activeElement;
    return element;
  }

  const autocompleteOf = (field: Field) => field.getAttribute('autocomplete') ?? '';
  const purposesOf = (field: Field) => autocompleteOf(field).trim().toLowerCase().split(/\s+/);

  function isOpenToFilling(field: Field): boolean {
    const isReadOnly = 'readOnly' in field && field.readOnly;
    return focusedElement() === field && isShown(field) && !isReadOnly && !field.matches(':disabled');
  }

  /** Whether a press at this point of the page would be one on the field. */
  function isOnTop(field: Field, x: number, y: number): boolean {
    const top = (field.getRootNode() as Document | ShadowRoot).elementFromPoint(x, y);
    return (
      top !== null && (top.contains(field) || [...(field.labels ?? [])].some((label) => label.contains(top)))
    );
  }

  /**
   * Whether the pointer really reaches a field. A page may lay something over it, or have it take presses that are made
   * elsewhere.
   */
  function isReached(field: Field, pointer: PointerEvent | undefined): boolean {
    if (pointer) return isOnTop(field, pointer.clientX, pointer.clientY);
    const { x, y, width, height } = field.getBoundingClientRect();
    const [middleX, middleY] = [x + width / 2, y + height / 2];
    const isInSight = middleX >= 0 && middleY >= 0 && middleX < innerWidth && middleY < innerHeight;
    return !isInSight || isOnTop(field, middleX, middleY);
  }

  const labelsOf = (field: Field) => [...(field.labels ?? [])].map(({ textContent }) => textContent.trim());

  /** Whether it still is the field that the list was opened for. */
  const identityOf = (field: Field) =>
    JSON.stringify([
      field.name,
      field.id,
      field.type,
      autocompleteOf(field),
      field.form?.getAttribute('action'),
      field.form?.getAttribute('method'),
      field.getAttribute('aria-label'),
      field.getAttribute('aria-labelledby'),
      labelsOf(field),
      field instanceof HTMLSelectElement
        ? [...field.options].map(({ value, text, disabled }) => [value, text, disabled])
        : null,
    ]);

  /** What tells the field from the page's others on another day. */
  function historyIdentity(field: Field): string {
    const labels = labelsOf(field);
    const id = field.name || labels.length > 0 ? '' : field.id;
    return JSON.stringify([field.name, field.type, field.getAttribute('aria-label') ?? '', labels, id]);
  }

  const describe = (field: Field) => ({
    origin: location.origin,
    fieldKey: historyIdentity(field),
    value: field.value,
    type: ['textarea', 'select-one'].includes(field.type) ? 'text' : field.type,
    autocomplete: autocompleteOf(field),
  });

  /** `pointer` and `arrow` are what has called the list. */
  async function suggestPersonalDetails(
    field: Field | undefined,
    {
      pointer,
      arrow,
      isTyping = false,
    }: { readonly pointer?: PointerEvent; readonly arrow?: string; readonly isTyping?: boolean } = {},
  ): Promise<void> {
    await lastRequest;
    if (arrow) isCalled = false;
    if (suggesting || !field) return;
    // They have pressed something else since.
    if (arrow && chosenFor !== field) return;
    if (!takesDetails(field, pointer)) {
      if (arrow) chosenFor = undefined;
      return;
    }
    suggesting = field;
    isDismissed = false;
    moves.length = 0;
    if (arrow) moveHighlight(field, arrow);
    lastRequest = request(field, isTyping, pointer).catch(() => {});
    await lastRequest;
  }

  function takesDetails(field: Field, pointer: PointerEvent | undefined): boolean {
    if (!TYPES.includes(field.type) || !isOpenToFilling(field) || !isReached(field, pointer)) return false;
    // Two lists would lie over each other.
    if ('list' in field && field.list?.options.length) return false;
    const purposes = purposesOf(field);
    if (purposes.some((purpose) => CREDENTIALS.includes(purpose))) return false;
    // Of all that is saved nothing would fit, unless the site says what belongs there.
    return !field.matches(OWN_CHOICES) || !['', 'on', 'off'].includes(purposes.at(-1) ?? '');
  }

  async function request(field: Field, isTyping: boolean, pointer?: PointerEvent): Promise<void> {
    try {
      const { value } = field;
      const identity = identityOf(field);
      const { x, y, width, height } = field.getBoundingClientRect();
      const answer = await host.request(`${CHANNEL}personal-details`, {
        ...describe(field),
        isTyping,
        anchor: { x, y, width, height },
        ...(pointer && {
          screenAnchor: {
            x: pointer.screenX - pointer.clientX + x,
            y: pointer.screenY - pointer.clientY + y,
            width,
            height,
          },
        }),
      });
      // A click in the list takes the keyboard from a field in a frame, and it does not come back by itself.
      if (typeof answer === 'string' && focusedElement() === document.body) field.focus();
      const isSame = field.isConnected && field.value === value && identityOf(field) === identity;
      if (typeof answer === 'string' && isSame && isOpenToFilling(field)) fill(field, answer);
    } finally {
      // It has been chosen from, or there was nothing to choose.
      if (chosenFor === field && !isDismissed) chosenFor = undefined;
      suggesting = undefined;
      isOpen = false;
    }
  }

  function fill(field: Field, answer: string): void {
    const value = valueFor(field, answer);
    if (value === undefined) return;
    // Frameworks replace the setter on the element itself, and want to hear of the change.
    const { prototype } =
      [HTMLTextAreaElement, HTMLSelectElement].find((kind) => field instanceof kind) ?? HTMLInputElement;
    Object.getOwnPropertyDescriptor(prototype, 'value')?.set?.call(field, value);
    field.dispatchEvent(new Event('input', { bubbles: true, composed: true }));
    field.dispatchEvent(new Event('change', { bubbles: true }));
  }

  /** The answer in the form that the field takes. Undefined for a list that has no such choice. */
  function valueFor(field: Field, answer: string): string | undefined {
    if (field instanceof HTMLSelectElement) {
      const wanted = answer.trim().toLocaleLowerCase();
      const isNumber =
        ['cc-exp-month', 'cc-exp-year'].includes(purposesOf(field).at(-1) ?? '') && /^\d+$/.test(answer);
      const fits = ({ value, text }: HTMLOptionElement) =>
        value === answer ||
        text.trim().toLocaleLowerCase() === wanted ||
        (isNumber && /^\d+$/.test(value) && Number(value) === Number(answer));
      return [...field.options].find((option) => !option.matches(':disabled') && fits(option))?.value;
    }
    const [, month, year] = (field.type === 'month' && /^(\d{1,2})\/(\d{4})$/.exec(answer)) || [];
    return month && year ? `${year}-${month.padStart(2, '0')}` : answer;
  }

  /** Notes the address of a form, when it is encrypted and says nothing about the person. */
  function rememberFormUrl(field: Field | undefined): void {
    if (!(field instanceof HTMLInputElement) || !typedIn.delete(field)) return;
    const isPlain = purposesOf(field).every(
      (purpose) => ['', 'on', 'off', 'url'].includes(purpose) || purpose.startsWith('section-'),
    );
    if (!['text', 'url'].includes(field.type) || !isPlain || field.matches(':disabled') || field.readOnly)
      return;
    const url = URL.parse(field.value.trim());
    if (url?.protocol !== 'https:' || url.username || url.password || url.search || url.hash) return;
    if (url.href.length > LONGEST_URL) return;
    host.request(`${CHANNEL}remember-form-url`, { ...describe(field), value: url.href }).catch(() => {});
  }

  function pressed(event: KeyboardEvent): void {
    if (isAgents(event)) return;
    const { key } = event;
    tabbed = key === 'Tab';
    if (['ArrowDown', 'ArrowUp', 'Escape', 'Tab', 'Enter'].includes(key)) clearTimeout(typing);
    if (event.isComposing) return;
    // Pages have uses of their own for these keys, such as to send a text.
    const offered = isDismissed ? undefined : suggesting;
    const isArrow = key === 'ArrowDown' || key === 'ArrowUp';
    hasTakenEnter = key === 'Enter' && (event.repeat ? hasTakenEnter : chosenFor !== undefined);
    if (!hasTakenEnter || (chosenFor !== offered && !isCalled)) chosenFor = undefined;
    if (hasTakenEnter || (offered && isOpen && isArrow)) {
      event.preventDefault();
      event.stopImmediatePropagation();
      if (offered && isArrow) moveHighlight(offered, key);
      else if (chosenFor && isOpen && !event.repeat) void control('accept');
    } else if (key === 'Escape' || key === 'Tab') dismiss();
    else if (isArrow) void turnToList(event, fieldOf(event));
  }

  function moveHighlight(field: Field, key: string): void {
    chosenFor = field;
    const move = key === 'ArrowDown' ? 'next' : 'previous';
    if (isOpen) void control(move);
    else moves.push(move);
  }

  /** An arrow key without a list opens one, unless the field or its page has a use for the key. */
  async function turnToList(event: KeyboardEvent, field: Field | undefined): Promise<void> {
    if (!field || !isOpenToFilling(field)) return;
    // Only afterwards is it known whether the page has moved in suggestions of its own.
    await new Promise((resolve) => setTimeout(resolve));
    if (event.defaultPrevented || !SINGLE_LINES.includes(field.type)) dismiss();
    else if (suggesting && !isDismissed) moveHighlight(suggesting, event.key);
    else if (event.key === 'ArrowDown') {
      chosenFor = field;
      isCalled = true;
      await suggestPersonalDetails(field, { arrow: event.key });
    }
  }

  function listen<Name extends keyof DocumentEventMap>(
    name: Name,
    listener: (event: DocumentEventMap[Name]) => unknown,
  ): void {
    document.addEventListener(name, (event) => event.isTrusted && listener(event), true);
  }

  listen('focus', (event) => {
    const isByTab = tabbed;
    tabbed = false;
    dismiss();
    if (isByTab) void suggestPersonalDetails(fieldOf(event));
  });
  listen('pointerdown', (event) => {
    clearTimeout(typing);
    tabbed = false;
    isAgentsPress = isAgents(event);
    if (!isAgentsPress) chosenFor = undefined;
    dismiss();
  });
  listen('pointerup', (event) => {
    if (event.button === 0 && !isAgentsPress) void suggestPersonalDetails(fieldOf(event), { pointer: event });
  });
  listen('input', (event) => {
    // Whoever writes has made up their mind: in a longer text the arrow keys and Enter are needed again.
    dismiss();
    const field = fieldOf(event);
    if (!(field instanceof HTMLInputElement)) return;
    typedIn.add(field);
    clearTimeout(typing);
    // A site that wants no help there mostly has suggestions of its own, and this list would lie over them.
    if (purposesOf(field).includes('off')) return;
    typing = window.setTimeout(() => void suggestPersonalDetails(field, { isTyping: true }), TYPING_PAUSE_MS);
  });
  listen('change', (event) => rememberFormUrl(fieldOf(event)));
  // Before all others: where an agent works in the page, too, that has its keys led to the right field.
  addEventListener('keydown', (event) => event.isTrusted && pressed(event), true);
  for (const name of ['scroll', 'resize']) addEventListener(name, dismiss, true);
}
