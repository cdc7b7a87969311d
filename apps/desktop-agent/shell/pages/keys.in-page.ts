import type { shortcutKey } from '#shared/windows/shortcut-key.ts';
import type { KeyPress, KeyRule } from '../types/index.ts';
import type { IsolatedEnd } from './isolated-end.in-page.ts';
import type { PageEnd } from './page-end.in-page.ts';

/** A press as the page reports it, with the rule that took it. */
export interface ReportedKey extends KeyPress {
  /** Index in the view's rules, or in the shared ones after them; -1 without one. */
  readonly rule: number;
  /** The person meant it for another page, and this one has not seen it. */
  readonly stray?: boolean;
}

/** Set while a page has the keyboard only for one input of page automation. */
export interface KeyboardLoan {
  /** The key that automation presses, if any. Every other is the person's. */
  key: string | null;
  /** A page that is put aside meanwhile never hears of the end. */
  readonly until: number;
}

/**
 * Sees every key press before the page does. The engine acts on many combinations by itself, up to closing the
 * window, so everything that is not typing or editing is kept from it; the page still gets to handle it first.
 */
export function watchKeys(
  end: IsolatedEnd,
  channel: string,
  rulesName: string,
  loanName: string,
  keyOf: typeof shortcutKey,
): void {
  const scope = window as unknown as Record<string, readonly KeyRule[] | undefined>;
  const modifier = /^(Control|Shift|Alt|AltGraph|Meta|CapsLock|NumLock|Fn)$/;
  const moving = /^(Arrow(Left|Right|Up|Down)|Home|End)$/;
  const unseen = new Set<string>();
  /** What is told late is told in order all the same. */
  let reports: Promise<void> | undefined;

  const matches = (rule: KeyRule, event: KeyboardEvent, key: string) =>
    (rule.key === undefined || rule.key.toLowerCase() === key.toLowerCase()) &&
    (rule.code === undefined || rule.code === event.code) &&
    (rule.control === undefined || rule.control === event.ctrlKey) &&
    (rule.alt === undefined || rule.alt === event.altKey) &&
    (rule.shift === undefined || rule.shift === event.shiftKey) &&
    (rule.meta === undefined || rule.meta === event.metaKey);

  /** What the key writes comes first: a French "-" stands on the 6. */
  function findRule(event: KeyboardEvent): { index: number; key: string } {
    const rules = scope[rulesName] ?? [];
    for (const key of [event.key, keyOf(event)]) {
      const index = rules.findIndex((rule) => matches(rule, event, key));
      if (index >= 0) return { index, key };
    }
    return { index: -1, key: keyOf(event) };
  }

  /** Everything that is neither typing nor editing. */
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
  });

  function report(press: ReportedKey): void {
    if (reports) void reports.then(() => end.send(channel, press));
    else end.send(channel, press);
  }

  function isStray(event: KeyboardEvent): boolean {
    const loan = (window as unknown as Record<string, KeyboardLoan | null | undefined>)[loanName];
    if (!loan || Date.now() > loan.until) return false;
    if (event.key !== loan.key) return true;
    if (event.type === 'keydown') loan.key = null;
    return false;
  }

  function hide(event: KeyboardEvent): void {
    event.preventDefault();
    event.stopImmediatePropagation();
  }

  function down(event: KeyboardEvent): void {
    if (isStray(event)) {
      hide(event);
      report({ ...describe(event, -1, false, keyOf(event)), stray: true });
      return;
    }
    const { index, key } = findRule(event);
    const rule = scope[rulesName]?.[index];
    if (rule?.take === 'before-page') {
      hide(event);
      unseen.add(event.code);
      report(describe(event, index, true, key));
      return;
    }
    if (!rule && !engineWouldAct(event)) {
      report(describe(event, -1, false, key));
      return;
    }
    const handled = letPageGoFirst(event);
    if (!rule) {
      report(describe(event, -1, false, key));
      return;
    }
    const told = handled.then((byPage) => end.send(channel, describe(event, index, !byPage, key)));
    reports = told;
    void told.then(() => {
      if (reports === told) reports = undefined;
    });
  }

  /** The engine is kept out at once; the page sees the event as if nobody had touched it. */
  function letPageGoFirst(event: KeyboardEvent): Promise<boolean> {
    const page = end.pageEnd();
    event.preventDefault();
    page?.dispatchEvent(new CustomEvent('key-kept'));
    return new Promise((resolve) => {
      setTimeout(() => {
        let handled = false;
        page?.addEventListener('key-handled', () => (handled = true), { once: true });
        page?.dispatchEvent(new CustomEvent('key-over'));
        resolve(handled);
      });
    });
  }

  function up(event: KeyboardEvent): void {
    const taken = unseen.delete(event.code);
    if (taken || isStray(event)) hide(event);
    report(describe(event, -1, taken));
  }

  end.listen('keydown', (event) => event.isTrusted && down(event), true);
  end.listen('keyup', (event) => event.isTrusted && up(event), true);
}

/** The part of it in the page's own world: hides from the page that the engine was kept out. */
export function hideKeptKeys({ node }: PageEnd): void {
  const PageEvent = CustomEvent;
  const { defineProperties } = Object;
  /**
   * The presses under way, the oldest first: the next may come before the last is over. An event is held on to,
   * because what is defined on it lives only as long as somebody refers to it.
   */
  const kept: { event?: Event; handled: boolean }[] = [];

  node.listen('key-kept', () => void kept.push({ handled: false }));
  node.listen('key-over', () => {
    if (kept.shift()?.handled) node.dispatch(new PageEvent('key-handled'));
  });
  function disguise(event: Event): void {
    const press = kept.at(-1);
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
