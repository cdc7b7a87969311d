import type { ignoreEarlyPresses } from '#shared/questions/early-presses.in-page.ts';
import type { FrameCommands } from '../../windows/frame-page.in-page.ts';

/** What every panel of the shell needs. Panels lie over all views of a window, in the document that holds them. */
export interface PanelKit {
  /** Settles with what the panel answered, or with nothing when it was closed. */
  open<Answer>(id: string, kind: string, build: (panel: Panel<Answer>) => void): Promise<Answer | undefined>;
  close(id: string): void;
  /** By the id of a message box whose answer is being checked: shows a complaint and waits for the next answer. */
  readonly retries: Map<string, (complaint: string) => Promise<unknown>>;
  element<Tag extends keyof HTMLElementTagNameMap>(
    tag: Tag,
    properties: Partial<HTMLElementTagNameMap[Tag]>,
    ...children: (Node | string)[]
  ): HTMLElementTagNameMap[Tag];
}

export interface Panel<Answer> {
  readonly dialog: HTMLDialogElement;
  answer(answer: Answer): void;
}

export type PanelScope = {
  ignoreEarlyPresses?: typeof ignoreEarlyPresses;
  shellPanels?: PanelKit;
  /** The next panel comes in the middle of a text. */
  interrupts?: boolean;
  shellFrame?: Pick<FrameCommands, 'setDimmed' | 'returnKeyboard'>;
};

/** Runs in the frame page, like all functions that use the kit, before each of them. */
export function preparePanelKit(style: string, dark: boolean, interrupts: boolean): void {
  const scope = globalThis as PanelScope;
  scope.interrupts = interrupts;
  document.documentElement.style.colorScheme = dark ? 'dark' : 'light';
  if (scope.shellPanels) return;
  const host = document.createElement('div');
  const root = host.attachShadow({ mode: 'open' });
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(style);
  root.adoptedStyleSheets = [sheet];
  document.body.append(host);

  function open<Answer>(
    id: string,
    kind: string,
    build: (panel: Panel<Answer>) => void,
  ): Promise<Answer | undefined> {
    return new Promise((resolve) => {
      const dialog = element('dialog', { id, className: kind });
      let given: Answer | undefined;
      const answer = (value: Answer) => {
        given = value;
        end();
      };
      // The engine closes it only a little later, and until it is gone it would get what is typed next.
      const end = () => {
        dialog.close();
        dialog.remove();
      };
      let acceptPresses: (() => void) | undefined;
      const opening = new AbortController();
      dialog.addEventListener('keydown', ({ key, isComposing }) => {
        if (key === 'Escape' && !isComposing) end();
      });
      dialog.addEventListener('close', () => {
        opening.abort();
        acceptPresses?.();
        dialog.remove();
        dimFrame();
        // The person may be typing on already. The host alone moves the keyboard, and brings that along in order.
        resolve(given);
      });
      build({ dialog, answer });
      root.append(dialog);
      // The dialog would give the keyboard back to the active view, which may be another by now.
      takeKeyboard();
      dialog.showModal();
      // Menus and file choosers were asked for; a question may come in the middle of a word.
      if (kind.startsWith('message-box'))
        acceptPresses = scope.ignoreEarlyPresses?.(dialog, 0, scope.interrupts);
      dimFrame();
      const control = dialog.querySelector<HTMLElement>('[autofocus]');
      control?.focus();
      // A click beside the controls gives it the keyboard. Enter still presses what it did before. On a busy machine the
      // keyboard may only now come from the view below, which must not get it back.
      dialog.addEventListener('focus', ({ relatedTarget }) => {
        const isControl = relatedTarget instanceof HTMLElement && dialog.contains(relatedTarget);
        (isControl ? relatedTarget : control)?.focus();
      });
      // On a busy machine the click that led here may only now give the keyboard to its view.
      const { signal } = opening;
      setTimeout(() => opening.abort(), 1000);
      addEventListener(
        'blur',
        () => {
          if (!dialog.open || !document.hasFocus()) return;
          takeKeyboard();
          control?.focus();
        },
        { signal },
      );
    });
  }

  function takeKeyboard(): void {
    const active = document.activeElement;
    if (active instanceof HTMLElement && !active.shadowRoot) active.blur();
    window.focus();
  }

  /** Dims the window's page behind a panel. Menus leave it as bright as it is. */
  function dimFrame(): void {
    scope.shellFrame?.setDimmed(root.querySelector('dialog:not(.menu)') !== null);
  }

  const element: PanelKit['element'] = (tag, properties, ...children) => {
    const made = Object.assign(document.createElement(tag), properties);
    made.append(...children);
    return made;
  };

  scope.shellPanels = {
    open,
    element,
    retries: new Map(),
    close: (id) => (root.getElementById(id) as HTMLDialogElement | null)?.close(),
  };
}

export function closePanel(id: string): void {
  (globalThis as PanelScope).shellPanels?.close(id);
}

export function returnKeyboard(): void {
  (globalThis as PanelScope).shellFrame?.returnKeyboard();
}
