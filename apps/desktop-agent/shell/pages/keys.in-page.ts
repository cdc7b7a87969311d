import type { isByAutomation } from '#shared/browser/automation-input.ts';
import type { shortcutKey } from '#shared/windows/shortcut-key.ts';
import type { KeyPress, KeyRule } from '../types/index.ts';
import type { keepComposedLetters } from './composition.in-page.ts';
import type { IsolatedEnd } from './isolated-end.in-page.ts';
import type { PageEnd } from './page-end.in-page.ts';

/** A press as the page reports it, with the rule that took it. */
export interface ReportedKey extends KeyPress {
  /** Index in the view's rules, or in the shared ones after them; -1 without one. */
  readonly rule: number;
  /** The person meant it for another page, and this one has not seen it. Says how many there were by now. */
  readonly stray?: number;
  /**
   * Of a stray one, or one for the host: when it was pressed, by the clock that all pages share. Busy pages tell late. One
   * that the host has pressed again comes in its turn, and has none.
   */
  readonly pressedAt?: number | undefined;
  /** The window's page is just giving the keyboard back: the view that gets it asks for this key, too. */
  readonly isAwaited?: boolean;
  /** What follows the key is meant for another view. */
  readonly leadsAway?: boolean;
  /** Pressed again before anything was typed, it acts at once. */
  readonly repeats?: boolean;
  /** Pressed by automation, which the keyboard was lent to for it. */
  readonly isOfLoan?: boolean;
  /** The host has pressed it again for another page, and this one has not seen it. */
  readonly isMissed?: boolean;
  /** No key, but a press of the mouse that waits behind such. */
  readonly isPointer?: boolean;
  /** The person has pressed it in a field for text. */
  readonly isInText?: boolean;
}

/** How a page keeps the person's keys, while it has the keyboard and what they type is not meant for it. */
export interface KeyboardLoan {
  /** The key that automation presses, until it has come. */
  key: string | null;
  /** How many keys the page has kept from its scripts. */
  kept: number;
  /** When the loan ends at the latest. A page that is put aside meanwhile never hears of its end. */
  readonly until: number;
  /** They belong to this page, or to a document that it embeds: the keyboard is just getting there. */
  readonly isArriving?: boolean;
  /** Automation's key belongs to an embedded document, from which somebody has just taken the keyboard. */
  isAstray?: boolean;
  /** They are typed ahead. What is pressed with the mouse after them waits, too. */
  readonly isAhead?: boolean;
  /** Others that were typed before have yet to arrive where they belong. */
  readonly hasEarlier?: boolean;
}

/**
 * The `location` of a key that the host presses again: a letter of the person's has none. By it a page knows one that was
 * meant for the other kind: the engine brings keys to whoever has the keyboard by then, and the person may just have
 * clicked elsewhere.
 */
export const PRESSED_AGAIN = { inWindowPage: 2, inView: 1 };

/** The `location` by which the host marks such a key; 0 for one of the person's. Theirs at both sides have one, too. */
export const againMark = ({ location, code }: KeyboardEvent): number =>
  location > 2 || /^(Control|Shift|Alt|Meta|OS)/.test(code) ? 0 : location;

/**
 * Sees every key press before the page does. The engine acts on many combinations by itself, up to closing the
 * window, so everything that is not typing or editing is kept from it; the page still gets to handle it first.
 */
export function watchKeys(
  end: IsolatedEnd,
  channel: string,
  rulesName: string,
  loanName: string,
  pressedAgain: number,
  isWindowPage: boolean,
  keyOf: typeof shortcutKey,
  keepComposed: typeof keepComposedLetters,
  markOf: typeof againMark,
  isAutomations: typeof isByAutomation,
): void {
  const scope = window as unknown as Record<string, readonly KeyRule[] | undefined>;
  const loans = window as unknown as Record<string, KeyboardLoan | null | undefined>;
  /** How long the keyboard may take to get to another view. */
  const AWAY_MS = 10_000;
  const modifier = /^(Control|Shift|Alt|AltGraph|Meta|CapsLock|NumLock|Fn)$/;
  const moving = /^(Arrow(Left|Right|Up|Down)|Home|End)$/;
  const unseen = new Set<string>();
  /**
   * When a second press of a key counts as the first one's repetition. When a key has had no effect for so
   * long, whoever presses it again means the same.
   */
  const IMPATIENT_MS = 500;
  let last = { rule: -1, pressedAt: 0, heardAt: 0 };
  let lastStrayAt = 0;
  let pressOfLoan: Event | undefined;
  /** The last key, if it was Alt and was kept. Alone it opens a menu, which waits for what was typed before. */
  let keptAlt: KeyboardEvent | undefined;
  /** Finds out whether the page has used the last key. The next one must not come before that is known. */
  let settleLast = () => {};

  const matches = (rule: KeyRule, event: KeyboardEvent, key: string) =>
    (rule.key === undefined || rule.key.toLowerCase() === key.toLowerCase()) &&
    (rule.code === undefined || rule.code === event.code) &&
    (rule.control === undefined || rule.control === event.ctrlKey) &&
    (rule.alt === undefined || rule.alt === event.altKey) &&
    (rule.shift === undefined || rule.shift === event.shiftKey) &&
    (rule.meta === undefined || rule.meta === event.metaKey);

  /** Finds the rule for a key. What the key writes comes first: a French "-" stands on the 6. */
  function findRule(event: KeyboardEvent): { index: number; key: string } {
    const rules = scope[rulesName] ?? [];
    for (const key of [event.key, keyOf(event)]) {
      const index = rules.findIndex((rule) => matches(rule, event, key));
      if (index >= 0) return { index, key };
    }
    return { index: -1, key: keyOf(event) };
  }

  /** Whether the engine has a use of its own for a key: all that is neither typing nor editing. */
  function engineWouldAct(event: KeyboardEvent): boolean {
    const key = keyOf(event);
    if (modifier.test(key) || event.getModifierState('AltGraph')) return false;
    // It asks for the page's own menu, like a press of the right button.
    if (key === 'F10' && event.shiftKey) return false;
    if (/^(F\d+|Browser.*|Launch.*)$/.test(key) || (key === 'Escape' && event.shiftKey)) return true;
    if (event.ctrlKey || event.metaKey) return !(moving.test(key) || edits(event));
    return event.altKey && /^(Arrow(Left|Right)|Home|[def])$/i.test(key);
  }

  function edits(event: KeyboardEvent): boolean {
    const key = keyOf(event);
    if (event.shiftKey) return /^[zv]$/i.test(key);
    const [target] = event.composedPath();
    const rich = target instanceof HTMLElement && target.isContentEditable;
    return /^([acvxzy]|Insert|Delete|Backspace|Enter)$/i.test(key) || (rich && /^[biu]$/i.test(key));
  }

  const describe = (event: KeyboardEvent, rule: number, taken: boolean, key = event.key): ReportedKey => ({
    type: event.type === 'keyup' ? 'keyUp' : 'keyDown',
    key,
    code: event.code,
    control: event.ctrlKey,
    alt: event.altKey,
    shift: event.shiftKey,
    meta: event.metaKey,
    isAutoRepeat: event.repeat,
    taken,
    rule,
    ...(event === pressOfLoan && { isOfLoan: true }),
    ...(isInText(event) && { isInText: true }),
  });

  function isInText(event: KeyboardEvent): boolean {
    const [target] = event.composedPath();
    return target instanceof Element && target.matches(':read-write') && !isAutomations(event);
  }

  const report = (press: ReportedKey) => end.send(channel, press);

  /**
   * Gives a key to the host, which wants it. What follows one that leads to another view is kept for that. In a tab
   * automation's leads nowhere: the person is elsewhere and types on there.
   */
  function give(press: ReportedKey, event: KeyboardEvent): void {
    const isPersons = isWindowPage || event !== pressOfLoan;
    const leadsAway = isPersons && scope[rulesName]?.[press.rule]?.leadsAway === true;
    if (leadsAway) loans[loanName] = { key: null, kept: 0, until: Date.now() + AWAY_MS, isAhead: true };
    const isAgain = markOf(event) === pressedAgain;
    const pressedAt = isAgain ? undefined : clockStart() + event.timeStamp;
    report({ ...press, leadsAway, repeats: repeats(press.rule), pressedAt });
  }

  const repeats = (rule: number) => scope[rulesName]?.[rule]?.repeats === true;

  const isLent = () => Date.now() <= (loans[loanName]?.until ?? 0);

  function isStray(event: KeyboardEvent): boolean {
    const loan = loans[loanName];
    if (!loan || !isLent()) return false;
    if (markOf(event) === pressedAgain) return false;
    if (event === pressOfLoan) return false;
    if (!isAutomations(event)) return true;
    pressOfLoan = event;
    if (event.type !== 'keydown') return false;
    const isAstray = loan.isAstray === true;
    // Only once: nobody may have written there.
    loan.isAstray = false;
    if (!isAstray) loan.key = null;
    return isAstray;
  }

  /**
   * Whether a key was pressed again only because the page was busy and nothing had happened yet: to close one tab, not
   * the next ones, too.
   */
  function isImpatient({ key, timeStamp: pressedAt }: KeyboardEvent, rule: number): boolean {
    if (modifier.test(key)) return false;
    const isAgain = rule >= 0 && rule === last.rule && pressedAt < last.heardAt;
    if (isAgain && last.heardAt - last.pressedAt > IMPATIENT_MS) return true;
    last = { rule, pressedAt, heardAt: performance.now() };
    return false;
  }

  /** The window's page has let go of the keyboard, and the host has yet to take it along. */
  function isAwaitedElsewhere({ ctrlKey, altKey, metaKey }: KeyboardEvent): boolean {
    const { body, activeElement } = document;
    const isLetGo = body?.dataset.givesKeyboard !== undefined && activeElement === body;
    if (!isLetGo || ctrlKey || altKey || metaKey || isLent()) return false;
    loans[loanName] = { key: null, kept: 0, until: Date.now() + AWAY_MS, isAhead: true };
    return true;
  }

  const isForOther = (event: KeyboardEvent) => ![0, pressedAgain].includes(markOf(event));

  function hide(event: KeyboardEvent): void {
    event.preventDefault();
    event.stopImmediatePropagation();
  }

  /**
   * When the page's clock began, in milliseconds since 1970. On a busy machine a pause between the two
   * readings would date a key before the one that was pressed first.
   */
  const clockStart = () => Math.max(...[1, 2, 3, 4].map(() => Date.now() - performance.now()));

  /**
   * Describes a key that was meant for another page by what it writes, also with the modifiers of a third
   * level: there they mean nothing else.
   */
  function describeStray(event: KeyboardEvent, stray: number): ReportedKey {
    // A page hears its keys in order, also those that are closer to each other than the clock can tell.
    const pressedAt = Math.max(lastStrayAt, clockStart() + event.timeStamp);
    lastStrayAt = pressedAt;
    const { index, key } = findRule(event);
    const press = { ...describe(event, -1, false, key), repeats: repeats(index), stray, pressedAt };
    return event.getModifierState('AltGraph')
      ? { ...press, key: event.key, control: false, alt: false }
      : press;
  }

  const countStray = () => ++(loans[loanName] ?? { kept: 0 }).kept;
  /** Counts a key that is kept. Automation presses its key again by itself. */
  const countKept = (event: Event) =>
    event === pressOfLoan ? (loans[loanName]?.kept ?? 0) + 1 : countStray();

  const composed = keepComposed(end, isLent, (key) => {
    const modifiers = { control: false, alt: false, shift: false, meta: false };
    const press = { type: 'keyDown', key, code: '', ...modifiers, isAutoRepeat: false } as const;
    report({ ...press, taken: false, rule: -1, stray: countStray(), pressedAt: lastStrayAt });
  });

  function down(event: KeyboardEvent): void {
    settleLast();
    if (isForOther(event)) {
      hide(event);
      report({ ...describe(event, -1, false), isMissed: true });
      return;
    }
    composed.settle();
    keptAlt = undefined;
    const isAwaited = isAwaitedElsewhere(event);
    const { index, key } = findRule(event);
    const isAgain = isImpatient(event, index);
    if (isStray(event)) {
      if (isAgain) {
        hide(event);
        return;
      }
      const isComposed = !modifier.test(event.key) && composed.takes(event);
      if (isComposed) event.stopImmediatePropagation();
      else hide(event);
      if (event.key === 'Alt') keptAlt = event;
      const press = describeStray(event, countKept(event));
      report({ ...press, ...(isComposed && { key: 'Process' }), isAwaited });
      return;
    }
    const rule = scope[rulesName]?.[index];
    if (rule?.take === 'before-page') {
      hide(event);
      unseen.add(event.code);
      give(describe(event, index, true, key), event);
      return;
    }
    if (!rule && !engineWouldAct(event)) {
      report(describe(event, -1, false, key));
      return;
    }
    const press = describe(event, index, false, key);
    if (!rule) report(press);
    letPageGoFirst(event, (byPage) => {
      if (rule) (byPage ? report : give)({ ...press, taken: !byPage }, event);
    });
  }

  /**
   * Lets the page have a key first, and tells whether it used it. The engine is kept out at once; the page
   * sees the event as if nobody had touched it.
   */
  function letPageGoFirst(event: KeyboardEvent, settled: (byPage: boolean) => void): void {
    const page = end.pageEnd();
    event.preventDefault();
    page?.dispatchEvent(new CustomEvent('key-kept'));
    let isSettled = false;
    settleLast = () => {
      if (isSettled) return;
      isSettled = true;
      let handled = false;
      const note = () => (handled = true);
      page?.addEventListener('key-handled', note);
      page?.dispatchEvent(new CustomEvent('key-over'));
      page?.removeEventListener('key-handled', note);
      settled(handled);
    };
    setTimeout(settleLast);
  }

  function up(event: KeyboardEvent): void {
    settleLast();
    if (isForOther(event)) {
      hide(event);
      return;
    }
    if (isStray(event)) composed.released(event);
    const taken = unseen.delete(event.code);
    if (taken || isStray(event)) hide(event);
    if (keptAlt && event.key === 'Alt') report(describe(keptAlt, -1, false));
    report(describe(event, -1, taken));
  }

  end.listen('keydown', (event) => event.isTrusted && down(event), true);
  end.listen('keyup', (event) => event.isTrusted && up(event), true);
}

/** The part of it in the page's own world: hides from the page that the engine was kept out. */
export function hideKeptKeys({ node }: PageEnd): void {
  const PageEvent = CustomEvent;
  const { defineProperties } = Object;
  /** The press under way. Its event is held on to: what is defined on it lives only as long as somebody refers to it. */
  let kept: { event?: Event; handled: boolean } | undefined;

  node.listen('key-kept', () => {
    kept = { handled: false };
  });
  node.listen('key-over', () => {
    if (kept?.handled) node.dispatch(new PageEvent('key-handled'));
    kept = undefined;
  });
  function disguise(event: Event): void {
    const press = kept;
    if (!press || press.event) return;
    press.event = event;
    const handle = () => {
      press.handled = true;
    };
    defineProperties(event, {
      defaultPrevented: { get: () => press.handled },
      preventDefault: { value: handle },
      returnValue: { get: () => !press.handled, set: (value) => value === false && handle() },
    });
  }
  const listen = addEventListener.bind(window, 'keydown', disguise, true);
  listen();
  node.listen('rewritten', () => listen());
}
