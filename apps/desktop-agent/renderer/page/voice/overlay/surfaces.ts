// The overlay page's two surfaces: the panel, and the bar that a shortcut brings up.

import { inOneLine } from '../plain-answer.ts';

/** Marks of the page's state, for its styles. */
export type StateMark =
  | 'is-collapsed'
  | 'is-listening'
  | 'is-paused'
  | 'is-working'
  | 'has-result'
  | 'is-speaking'
  | 'is-transcription-retry'
  | 'is-microphone-recovery'
  | 'is-shortcut-capture'
  | 'is-shortcut-ask'
  | 'is-shortcut-result';

/**
 * Each field is optional, and one left out keeps what the control had.
 */
export interface ControlTexts {
  readonly text?: string;
  readonly label?: string;
  readonly title?: string;
}

/**
 * Derived from the function below, so a new element or method is in the type at once.
 */
export type Surfaces = ReturnType<typeof findSurfaces>;

export function findSurfaces(page: Document) {
  // A missing element stops the page's start with its id in the message, instead of failing later
  // at first use. The kind of element is taken on the caller's word and not checked.
  const find = <Kind extends HTMLElement = HTMLElement>(id: string) => {
    const element = page.getElementById(id);
    if (!element) throw new Error(`The voice overlay has no ${id}.`);
    return element as Kind;
  };
  const button = (id: string) => find<HTMLButtonElement>(id);
  const record = button('voice-record');
  const finish = button('voice-shortcut-finish');
  const close = button('voice-shortcut-close');
  // Where the words of a control go when they aren't the whole button. Writing to the button
  // itself would remove its other children, such as an icon; the record button is written to
  // directly only if it has no span.
  const textOf = new Map([
    [record, record.querySelector('span') ?? record],
    [finish, find('voice-shortcut-finish-label')],
    [close, find('voice-shortcut-close-label')],
  ]);

  return {
    panel: find('voice-panel'),
    status: find('voice-status'),
    help: find('voice-help'),
    screenAccess: button('voice-screen-access'),
    collapse: button('voice-collapse'),
    exchange: find('voice-exchange'),
    transcript: find('voice-transcript'),
    answer: find('voice-answer'),
    result: find('voice-result'),
    tipKey: find('voice-shortcut-key'),
    tipText: find('voice-shortcut-copy'),
    openTask: button('voice-open-task'),
    record,

    bar: find('voice-shortcut'),
    barStatus: find('voice-shortcut-status'),
    barHelp: find('voice-shortcut-help'),
    pause: button('voice-shortcut-pause'),
    finish,
    close,
    barOpenTask: button('voice-shortcut-open-task'),
    /** The same, with a word, for an answer that waits for the person. */
    barReview: button('voice-shortcut-review'),
    barStopAudio: button('voice-shortcut-stop-audio'),

    // The marks are classes on the body, so a style can change the panel and the bar alike.
    mark(name: StateMark, isOn: boolean): void {
      page.body.classList.toggle(name, isOn);
    },
    unmark(...names: readonly StateMark[]): void {
      page.body.classList.remove(...names);
    },
    label(control: HTMLButtonElement, { text, label, title }: ControlTexts): void {
      const words = textOf.get(control);
      // Text reaches only the three controls in the map; for others it is passed over, while label
      // and title still apply. An empty text is written, as only undefined means unchanged.
      if (words && text !== undefined) words.textContent = text;
      if (label !== undefined) control.setAttribute('aria-label', label);
      if (title !== undefined) control.title = title;
    },
    /** Whether the finish control can be pressed, and whether what it began still runs. */
    setFinish({ enabled, busy }: { readonly enabled: boolean; readonly busy: boolean }): void {
      // The two are set apart, because a control can be disabled while its work still runs, as
      // during an insertion.
      finish.disabled = !enabled;
      finish.setAttribute('aria-busy', String(busy));
    },
    // Replaces both lines together, so a help text never stays under a new status; an empty string
    // clears it.
    sayInPanel(status: string, help: string): void {
      find('voice-status').textContent = status;
      find('voice-help').textContent = help;
    },
    sayInBar(status: string, help: string): void {
      find('voice-shortcut-status').textContent = status;
      // Line breaks are taken out here, so callers can pass a growing answer as it is.
      find('voice-shortcut-help').textContent = inOneLine(help);
    },
  };
}
