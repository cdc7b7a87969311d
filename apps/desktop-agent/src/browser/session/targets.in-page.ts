import type { FillableFieldType } from '#shared/browser/tool-arguments.ts';

/** How a field is filled in, which its role doesn't always tell: many comboboxes are text fields with suggestions. */
export function fieldType(element: Element): FillableFieldType {
  if (element.matches('[type="checkbox" i], [role="checkbox"], [role="switch"]')) return 'checkbox';
  if (element.matches('[type="radio" i], [role="radio"]')) return 'radio';
  if (element.matches('[type="range" i]')) return 'slider';
  const isTyped = element.matches('input, textarea') || (element as HTMLElement).isContentEditable;
  return isTyped ? 'textbox' : 'combobox';
}

/**
 * Editors of code draw their text themselves, and take what is typed through a small field that holds none of it: there
 * only keys can select the text.
 */
export function editorKind(element: Element): 'drawn' | 'rich' | null {
  if (element.matches('.CodeMirror textarea, .ace_editor textarea, .monaco-editor textarea')) return 'drawn';
  return (element as HTMLElement).isContentEditable ? 'rich' : null;
}

/**
 * The label of the option that is meant. A list knows its options by their whole labels only: of one that is named by
 * its first words the label is given, when no other begins so.
 */
export function meantOption(list: Element, value: string): string {
  if (!(list instanceof HTMLSelectElement)) return value;
  const wordsOf = (text: string) => ` ${(text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? []).join(' ')} `;
  const options = [...list.options];
  const isExact = options.some((option) => [option.label, option.value].includes(value));
  const wanted = wordsOf(value);
  if (isExact || !wanted.trim()) return value;
  const same = options.filter(({ label }) => wordsOf(label) === wanted);
  const [meant, ...others] =
    same.length > 0 ? same : options.filter(({ label }) => wordsOf(label).startsWith(wanted));
  return meant && others.length === 0 ? meant.label : value;
}

/** The label of a check box or radio button, which may itself be a mere pixel, if a click on it can do nothing else. */
export function labelToClick(element: Node): HTMLLabelElement | null {
  if (!(element instanceof HTMLInputElement) || !['checkbox', 'radio'].includes(element.type)) return null;
  const [label, ...others] = element.labels ?? [];
  if (element.matches(':disabled') || !label || others.length || label.control !== element) return null;
  const interactive = 'a, button, input, select, textarea, [role="button"], [role="link"]';
  return [...label.querySelectorAll(interactive)].every((inner) => inner === element) ? label : null;
}

/** Whether a click on its middle would get to the control, which is brought into view for that. */
export function takesPointer(control: Element): boolean {
  // Their label takes it for them.
  if (control.matches('[type="checkbox" i], [type="radio" i]')) return true;
  // What lies over a frame can't be seen from inside.
  if (window !== window.top) return false;
  const root = control.getRootNode() as Document | ShadowRoot;
  function isOnTop(): boolean {
    const { x, y, width, height } = control.getBoundingClientRect();
    return control.contains(root.elementFromPoint(x + width / 2, y + height / 2));
  }
  if (isOnTop()) return true;
  control.scrollIntoView({ block: 'center', behavior: 'instant' });
  return isOnTop();
}

/** The nearest part of the page in view around a control that no scrolling brings there. Null for any other control. */
export function partAroundHidden(control: Node): Element | null {
  function isInView(part: Element): boolean {
    const { top, right, bottom, left } = part.getBoundingClientRect();
    const width = Math.min(right, innerWidth) - Math.max(left, 0);
    return width > 0 && Math.min(bottom, innerHeight) > Math.max(top, 0);
  }
  for (let part = control as Element | null; part && part !== document.body; part = part.parentElement) {
    if (!isInView(part)) part.scrollIntoView({ block: 'center', behavior: 'instant' });
    if (isInView(part)) return part === control ? null : part;
  }
  return null;
}

/** The address of a plain link that lies under a modal dialog, else null. */
export function linkDestinationWithVisibleModal(link: Element): string | null {
  if (!(link instanceof HTMLAnchorElement) || link.matches('[download], [onclick]')) return null;
  if (!['', '_self'].includes(link.target) || !/^https?:$/.test(link.protocol)) return null;
  // Loading it would replace the page with the content of one of its frames.
  if (window !== window.top) return null;
  const { x, y, width, height } = link.getBoundingClientRect();
  if (width < 2 || height < 2) return null;
  const dialog = document
    .elementFromPoint(x + width / 2, y + height / 2)
    ?.closest('dialog[open], [role="dialog"], [role="alertdialog"], [aria-modal="true"]');
  return dialog && !dialog.contains(link) ? link.href : null;
}

/** What the fields for secrets hold that a snapshot would show, with white space as it writes it. */
export function renderedSecrets(isSecretField: (field: Element) => boolean, fields: Element[]): string[] {
  return fields
    .filter((field) => field.checkVisibility({ visibilityProperty: true }) && isSecretField(field))
    .map((field) => ('value' in field ? String(field.value) : (field.textContent ?? '')))
    .map((value) => value.trim().replace(/\s+/g, ' '))
    .filter(Boolean);
}

/** Selects a passage of an element, or all of it, as a person does with the pointer. */
export function selectText(element: Element, passage: string | null): void {
  if (element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement) {
    const start = passage === null ? 0 : element.value.indexOf(passage);
    if (start < 0) throw new Error('The text is not there.');
    element.focus();
    if (passage === null) element.select();
    else element.setSelectionRange(start, start + passage.length);
    return;
  }

  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  const nodes: Text[] = [];
  while (walker.nextNode()) nodes.push(walker.currentNode as Text);
  const whole = nodes.map(({ data }) => data).join('');
  const wanted = passage ?? whole;
  // Between two lines no text holds the break that one sees there.
  const lines = wanted.split('\n').map((line) => line.trim().split(/\s+/).map(RegExp.escape).join('\\s+'));
  const found = whole.includes(wanted) ? wanted : new RegExp(lines.join('\\s*')).exec(whole)?.[0];
  if (!found) throw new Error('The text is not there.');
  const start = whole.indexOf(found);
  const end = start + found.length;

  const range = document.createRange();
  let before = 0;
  for (const node of nodes) {
    const after = before + node.length;
    if (start >= before && start < after) range.setStart(node, start - before);
    if (end > before && end <= after) range.setEnd(node, end - before);
    before = after;
  }
  element.closest<HTMLElement>('[contenteditable]')?.focus();
  const selection = getSelection();
  selection?.removeAllRanges();
  selection?.addRange(range);
}

/**
 * Selects a stretch of an editor's text. False where that can't be done. Signs are counted: blank space and lines may be
 * written otherwise than they are shown.
 */
export function selectStretch(
  editor: HTMLElement,
  { text, start, end }: { readonly text: string; readonly start: number; readonly end: number },
): boolean {
  const selection = getSelection();
  if (!selection) return false;
  const signsIn = (some: string) => some.replace(/\s/g, '');

  function goTo(place: number): void {
    const before = text.slice(0, place);
    // There the first sign tells the line: what stands between two lines differs with the editor.
    const beginsLine = before.endsWith('\n') && /\S/.test(text.charAt(place));
    selection?.collapse(editor, 0);
    let left = signsIn(before).length + (beginsLine ? 1 : 0);
    const nodes = document.createTreeWalker(editor, NodeFilter.SHOW_TEXT);
    while (left > 0 && nodes.nextNode()) {
      const signs = [...(nodes.currentNode.nodeValue ?? '').matchAll(/\S/g)];
      const last = signs[left - 1];
      if (last) selection?.collapse(nodes.currentNode, last.index + (beginsLine ? 0 : 1));
      left -= signs.length;
    }
    const blanks = beginsLine ? 0 : before.length - before.trimEnd().length;
    for (let blank = 0; blank < blanks; blank++) selection?.modify('move', 'forward', 'character');
  }

  editor.closest<HTMLElement>('[contenteditable]')?.focus();
  goTo(start);
  const { anchorNode, anchorOffset } = selection;
  goTo(end);
  const { focusNode, focusOffset } = selection;
  if (!anchorNode || !focusNode) return false;
  selection.setBaseAndExtent(anchorNode, anchorOffset, focusNode, focusOffset);
  return signsIn(String(selection)) === signsIn(text.slice(start, end));
}

/** Selects a stretch once the editor has drawn what was written last: with that it puts the caret where it wants it. */
export async function selectDrawnStretch(
  selectStretch: (editor: HTMLElement, stretch: Parameters<typeof selectDrawnStretch>[2]) => boolean,
  editor: HTMLElement,
  stretch: { readonly text: string; readonly start: number; readonly end: number },
): Promise<boolean> {
  const LONGEST_FRAME_MS = 1000;
  for (let look = 0; look < 10; look++) {
    await new Promise((resolve) => {
      requestAnimationFrame(resolve);
      setTimeout(resolve, LONGEST_FRAME_MS);
    });
    if (selectStretch(editor, stretch)) return true;
  }
  return false;
}

/**
 * Resolves once an editor has heard where the caret is. Many keep that themselves, and write there. A page in the background
 * draws no frames.
 */
export async function hearsOfCaret(): Promise<void> {
  const frame = () => new Promise((resolve) => requestAnimationFrame(resolve));
  const longest = new Promise((resolve) => setTimeout(resolve, 500));
  await Promise.race([frame().then(frame), longest]);
}

/** Whether an editor shows a text, maybe after a moment. */
export async function comesToHold(
  linesInEditor: (editor: HTMLElement) => string,
  editor: HTMLElement,
  text: string,
): Promise<boolean> {
  const signsIn = (some: string) => some.replace(/\s/g, '');
  for (let look = 0; look < 10; look++) {
    if (signsIn(linesInEditor(editor)) === signsIn(text)) return true;
    await new Promise((resolve) => setTimeout(resolve, 50));
  }
  return false;
}

/** Resolves once the page has been still for a moment, or is one that never is. */
export function comeToRest(): Promise<void> {
  // Before a page looks for suggestions, it waits whether somebody goes on typing.
  const SUGGESTS = '[role="combobox"], [aria-autocomplete], [autocomplete="off"]';
  const QUIET_MS = document.activeElement?.matches(SUGGESTS) ? 800 : 350;
  const LONGEST_MS = 1200;
  return new Promise((resolve) => {
    let timer = setTimeout(end, QUIET_MS);
    const longest = setTimeout(end, LONGEST_MS);
    const observer = new MutationObserver((changes) => {
      // A clock only writes another text.
      if (!changes.some(({ addedNodes }) => [...addedNodes].some((node) => node instanceof Element))) return;
      clearTimeout(timer);
      timer = setTimeout(end, QUIET_MS);
    });
    observer.observe(document, { childList: true, subtree: true });
    function end(): void {
      observer.disconnect();
      clearTimeout(timer);
      clearTimeout(longest);
      resolve();
    }
  });
}
