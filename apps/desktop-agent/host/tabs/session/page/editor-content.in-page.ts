/** Reads and writes what stands in the editors of websites, as the clipboard does. Runs there as source text. */
export function createEditorContent() {
  const FORMATS =
    'a, b, blockquote, code, del, em, h1, h2, h3, h4, i, ol, pre, s, strike, strong, sub, sup, u, ul';
  /**
   * What tells that a text has formats. Many editors take one line break of a plain text for a line in the
   * same paragraph.
   */
  const FORMATTED = `${FORMATS}, span[style], p + p`;
  /**
   * Editors in which words are typed, as they would put a pasted one beside the formats around it, or without
   * its blank space.
   */
  const TYPED_INTO = '.codex-editor *, .block-editor-rich-text__editable';
  const COPIED = `${FORMATS}, br, div, li, p, span, input[type=checkbox]`;
  /** By which editors tell kinds of lists, what is ticked off, how far a line is indented, and the like. */
  const MEANT = /^(?:class|data-.+|dir|start|type|aria-checked)$/;
  /** What an editor says of its own box to tick, for those who don't see it. */
  const BESIDE_TICK = 'label[contenteditable=false] :not(input)';

  /** The content of an editor in plain elements, as another one would get it by the clipboard. */
  function markupOf(editor: HTMLElement): string | undefined {
    if (!editor.querySelector(FORMATTED)) return undefined;
    const copy = document.createElement('div');
    copy.append(...copiesOf(editor));
    return copy.innerHTML;
  }

  function copiesOf(parent: Element): (Node | string)[] {
    return [...parent.childNodes].flatMap((node) => {
      if (node instanceof Text) return node.data;
      if (!(node instanceof HTMLElement) || node.matches(BESIDE_TICK)) return [];
      if (!node.matches(COPIED)) return copiesOf(node);
      const copy = document.createElement(node.localName);
      for (const { name, value } of node.attributes) if (MEANT.test(name)) copy.setAttribute(name, value);
      if (node instanceof HTMLInputElement) copy.toggleAttribute('checked', node.checked);
      // Tiptap knows its tasks by a mark that it leaves out on screen.
      if (copy.dataset.checked) copy.dataset.type ??= 'taskItem';
      if (node.style.length > 0) copy.style.cssText = node.style.cssText;
      if (node instanceof HTMLAnchorElement && /^(?:https?|mailto):$/.test(node.protocol))
        copy.setAttribute('href', node.href);
      copy.append(...copiesOf(node));
      return copy;
    });
  }

  /**
   * Pastes a text into an editor. Those that keep a text of their own take that in. Where nobody does, the
   * browser types it.
   */
  function paste(editor: HTMLElement, text: string, markup?: string): boolean {
    const event = { bubbles: true, cancelable: true, composed: true };
    document.dispatchEvent(new Event('selectionchange'));
    // Some look at the selection only now.
    editor.dispatchEvent(new InputEvent('beforeinput', { ...event, inputType: 'none' }));
    // Others heed it only once they know that somebody writes there. Out of sight no `focus` tells them.
    document.dispatchEvent(new Event('selectionchange'));
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', text);
    // As the browser copies it. Some editors take nothing but paragraphs for a plain text.
    if (markup) clipboardData.setData('text/html', `<meta charset="utf-8">${markup}`);
    const offer = new ClipboardEvent('paste', { ...event, clipboardData });
    // Some leave a text with formats to this one.
    const input = { ...event, inputType: 'insertFromPaste', dataTransfer: clipboardData };
    const isTyped = editor.matches(TYPED_INTO) && !/\n/.test(text) && !markup;
    if (!text) document.execCommand('delete');
    else if (!(isTyped || editor.dispatchEvent(offer))) return true;
    else if (markup && !editor.dispatchEvent(new InputEvent('beforeinput', input))) return true;
    else if (!(markup && insertMarkup(markup))) document.execCommand('insertText', false, text);
    return false;
  }

  function insertMarkup(markup: string): boolean {
    try {
      return document.execCommand('insertHTML', false, markup);
    } catch {
      // Some sites let no script write any.
      return false;
    }
  }

  /** Selects in an editor what stands between the ends of two texts. */
  function select(editor: HTMLElement, ...[from, to]: readonly [string, string]): void {
    const selection = getSelection();
    goBehind(editor, from);
    const { anchorNode, anchorOffset = 0 } = selection ?? {};
    goBehind(editor, to);
    if (anchorNode && selection?.focusNode)
      selection.setBaseAndExtent(anchorNode, anchorOffset, selection.focusNode, selection.focusOffset);
  }

  /**
   * Leaves nothing selected, or the next letter would take its place. Out of sight some editors don't move the selection
   * behind a text that they have taken.
   */
  function goBehindSelection(): void {
    const selection = getSelection();
    if (selection?.type === 'Range') selection.collapseToEnd();
  }

  /** Puts the caret behind a text. Signs are counted: blank space and lines may be written otherwise than shown. */
  function goBehind(editor: HTMLElement, text: string): void {
    const selection = getSelection();
    selection?.collapse(editor, 0);
    let signs = text.replace(/\s/g, '').length;
    const nodes = document.createTreeWalker(editor, NodeFilter.SHOW_TEXT);
    while (signs > 0 && nodes.nextNode()) {
      const places = [...(nodes.currentNode.nodeValue ?? '').matchAll(/\S/g)].map(({ index }) => index + 1);
      const last = places[signs - 1];
      if (last !== undefined) selection?.collapse(nodes.currentNode, last);
      signs -= places.length;
    }
    const blanks = text.length - text.trimEnd().length;
    for (let blank = 0; blank < blanks; blank++) selection?.modify('move', 'forward', 'character');
  }

  return { markupOf, paste, select, goBehindSelection };
}

export type EditorContent = ReturnType<typeof createEditorContent>;
