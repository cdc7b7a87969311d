/**
 * Runs inside the page and answers questions about one form control: its present state, which
 * options and search field belong to it, and whether an option may be clicked. `createWidget`
 * fixes the control and its surrounding element once, while named pop-ups are looked up afresh on
 * each call, so a list added later still counts. `state` describes the control for comparison,
 * `offers` and `refusalOf` judge candidates found elsewhere, and `shows` is polled after an input.
 */
export interface ControlState {
  readonly tag: string;
  readonly role: string | null;
  readonly readOnly: boolean;
  readonly value: string;
  readonly html: string;
  readonly labels: readonly string[];
  readonly scopeTag: string;
  readonly scopeRole: string | null;
}

export type Widget = ReturnType<typeof createWidget>;

/** A form control with what belongs to it: the element around it, and the pop-ups that it names through ARIA. */
export function createWidget(node: Node, sensitive: string) {
  const control = node as HTMLInputElement;
  const home = control.ownerDocument;
  // For a control inside a label this is the label's parent. It is never recomputed, so a control
  // that is moved out of it no longer counts as intact.
  const scope = (control.closest('label') ?? control).parentElement;
  // Compared with the `type` property, which reads "textarea" or "select-one" for those elements.
  // Multiple selects, checkboxes and password fields match none of these.
  const types =
    'text search email url tel number date time datetime-local month week textarea select-one'.split(' ');

  const isIntact = () => control.isConnected && scope?.contains(control) === true;

  function roots(): Element[] {
    // `aria-owns` is read only when `aria-controls` is missing or empty. Ids that find no element
    // are dropped below.
    const ids = control.getAttribute('aria-controls') || control.getAttribute('aria-owns') || '';
    const popups = ids.split(/\s+/).map((id) => home.getElementById(id));
    return [scope, ...popups].filter((root) => root !== null);
  }

  const contains = (candidate: Node) =>
    isIntact() && candidate.isConnected && roots().some((root) => root.contains(candidate));

  function takesQuery(field: HTMLInputElement): boolean {
    const { width, height } = field.getBoundingClientRect();
    const editable = !field.readOnly && !field.matches(`:disabled, ${sensitive}`);
    return editable && ['text', 'search', 'textarea'].includes(field.type) && width > 0 && height > 0;
  }

  return {
    isInCurrentDocument: () => home === document,
    markup: () => scope?.outerHTML ?? '',

    /** Null for a control that a plan may not set. */
    state(): ControlState | null {
      if (!scope || !isIntact() || !control.matches('input, textarea, select')) return null;
      if (control.matches(`:disabled, ${sensitive}`) || !types.includes(control.type)) return null;
      return {
        tag: control.tagName,
        role: control.getAttribute('role'),
        readOnly: control.readOnly === true,
        value: control.value,
        html: control.outerHTML,
        labels: [...(control.labels ?? [])].map((label) => label.textContent),
        scopeTag: scope.tagName,
        scopeRole: scope.getAttribute('role'),
      };
    },

    /** Its options can be told from those of other controls. */
    isDistinct: () =>
      control.matches('[aria-controls], [aria-owns]') ||
      scope?.querySelectorAll('input, textarea, select').length === 1,

    isInDialog: () => control.closest('dialog, [role="dialog"], [role="alertdialog"]') !== null,

    // Two enabled options with the same value give false, since the value alone could not tell
    // which is meant.
    hasOneOption: (value: string) =>
      [...control.querySelectorAll('option')].filter(
        (option) => option.value === value && !option.matches(':disabled'),
      ).length === 1,

    searchControl(): Element | null {
      const fields = roots().flatMap((root) => [
        ...root.querySelectorAll<HTMLInputElement>('input, textarea'),
      ]);
      // The set is needed because a pop-up inside the scope yields its fields twice. The control
      // itself takes part, so an editable combobox beside a separate search field makes two, and
      // the answer is null.
      const [only = null, ...others] = new Set(fields.filter(takesQuery));
      return others.length ? null : only;
    },

    // Passed to `map` as a bare function, so it must not rely on `this`.
    offers: (option: Node) =>
      contains(option) &&
      (option as Element).checkVisibility({ opacityProperty: true, visibilityProperty: true }),

    /** Why the option may not be clicked, or null. */
    refusalOf(candidate: Node): string | null {
      // Belonging is tested again, as the page may have changed since the option was found. A
      // button without a `type` counts as submit, but is refused only if it has a form.
      const option = candidate as Element;
      if (!contains(option)) return 'The option is outside the requested widget.';
      const button = option.closest<HTMLButtonElement>('button, input');
      const submits = button?.form && ['submit', 'image'].includes(button.type);
      if (submits || option.closest('a[href], [role="link"]')) return 'An option cannot submit or navigate.';
      return option.getAttribute('aria-disabled') === 'true' ? 'The requested option is disabled.' : null;
    },

    // With `collapsed`, a missing `aria-expanded` fails too: only an explicit "false" shows that
    // the list has closed.
    shows: (value: string, collapsed: boolean) =>
      control.isConnected &&
      control.value === value &&
      (!collapsed || control.getAttribute('aria-expanded') === 'false'),
  };
}
