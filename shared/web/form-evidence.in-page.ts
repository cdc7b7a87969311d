/** What a page's form asks for, by its labels. Nothing that was entered is ever read. */
export interface FormEvidence {
  url: string;
  title: string;
  headings: string[];
  fields: FormField[];
  /** Whether the page has a form to fill in, not only a search or a toolbar. */
  formDetected: boolean;
}

export interface FormField {
  /** Binds what is found out about the field back to the control. */
  id: string;
  /** Position among all controls of the page, those left out included. */
  index: number;
  kind: 'file' | 'field';
  type: string;
  name: string;
  domId: string;
  label: string;
  ariaLabel: string;
  labelledBy: string;
  placeholder: string;
  description: string;
  autocomplete: string;
  /** The file types it takes. */
  accept: string;
  required: boolean;
}

/** Describes the form of the page it runs in. Sent there as source text, so it uses nothing from outside. */
export function collectFormEvidence(): FormEvidence {
  type Control = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

  const LEFT_OUT = ['hidden', 'submit', 'button', 'image', 'password'];
  const ENTRY_TYPES = [
    ...['text', 'email', 'tel', 'url', 'number', 'textarea', 'file', 'select-one', 'select-multiple'],
    ...['date', 'datetime-local', 'month', 'week', 'time'],
  ];
  const OUT_OF_REACH = '[inert], [aria-hidden="true"], [aria-disabled="true"]';
  const WIDGETS = 'nav, [role="search"], [role="toolbar"], [role="navigation"]';
  const RECORD_WIDGETS = '[role="menu"], [role="grid"], [role="tree"]';
  const GROUPS = 'form, [role="form"], fieldset, dialog, [role="dialog"]';

  const normalized = (text: string | null) => (text ?? '').replace(/\s+/g, ' ').trim().slice(0, 400);
  const attribute = (control: Control, name: string) => control.getAttribute(name) ?? '';

  const isVisible = (element: Element) =>
    element.getClientRects().length > 0 && getComputedStyle(element).visibility !== 'hidden';

  /** The texts of the elements that an attribute names by their ids. */
  const namedTexts = (control: Control, name: string) => {
    const ids = attribute(control, name).split(/\s+/).filter(Boolean);
    return normalized(ids.map((id) => document.getElementById(id)?.textContent ?? '').join(' '));
  };

  const isDescribed = (control: Control) =>
    !control.matches(':disabled') &&
    !('readOnly' in control && control.readOnly) &&
    !LEFT_OUT.includes(control.type) &&
    (control.type === 'file' || isVisible(control));

  const describe = (control: Control, index: number): FormField => ({
    id: `control-${index}`,
    index,
    kind: control.type === 'file' ? 'file' : 'field',
    type: control.type || control.localName,
    name: attribute(control, 'name'),
    domId: control.id,
    label: [...(control.labels ?? [])]
      .map((label) => normalized(label.textContent))
      .join(' ')
      .slice(0, 400),
    ariaLabel: normalized(attribute(control, 'aria-label')),
    labelledBy: namedTexts(control, 'aria-labelledby'),
    placeholder: normalized(attribute(control, 'placeholder')),
    description: namedTexts(control, 'aria-describedby'),
    autocomplete: attribute(control, 'autocomplete'),
    accept: attribute(control, 'accept'),
    required: control.required || attribute(control, 'aria-required') === 'true',
  });

  const isEntry = (control: Control) =>
    ENTRY_TYPES.includes(control.type) &&
    attribute(control, 'role') !== 'searchbox' &&
    !control.closest(`${OUT_OF_REACH}, ${WIDGETS}, ${RECORD_WIDGETS}`) &&
    isVisible(control);

  const canSubmit = (group: Element) =>
    [...group.querySelectorAll<HTMLInputElement | HTMLButtonElement>('button, input')].some(
      (control) => control.type === 'submit' && !control.matches(':disabled') && isVisible(control),
    );

  /** Whether a group of controls is a form. One text box with a button is most often a search. */
  const isForm = (group: Element, entries: Control[]) => {
    const own = entries.filter((control) =>
      group instanceof HTMLFormElement ? control.form === group : group.contains(control),
    );
    const typed = own.filter((control) => !control.type.startsWith('select'));
    if (own.length >= 2 && typed.length > 0) return true;
    return typed.some((control) => control.type !== 'text') && canSubmit(group);
  };

  const controls = [...document.querySelectorAll<Control>('input, textarea, select')]
    .map((control, index) => ({ control, index }))
    .filter(({ control }) => isDescribed(control))
    .slice(0, 100);
  const entries = controls.map(({ control }) => control).filter(isEntry);

  return {
    url: location.href,
    title: document.title,
    headings: [...document.querySelectorAll('h1, h2, h3, legend')]
      .filter(isVisible)
      .slice(0, 20)
      .map((heading) => normalized(heading.textContent)),
    fields: controls.map(({ control, index }) => describe(control, index)),
    formDetected: [...document.querySelectorAll(GROUPS)]
      .slice(0, 100)
      .some((group) => isVisible(group) && !group.closest(WIDGETS) && isForm(group, entries)),
  };
}
