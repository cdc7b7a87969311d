import type { ShellWindow } from '#shell/types/index.ts';
import type { Shortcut } from './key-router.ts';
import { whenWriting } from './when-writing.in-page.ts';

/** As long as pages keep what is typed for another. */
const LIMIT_MS = 8_000;

/** Gives the window's page the keyboard, and what was typed meanwhile as soon as the person can write in this field. */
export function typeInto({ page }: ShellWindow, field: string): Promise<boolean> {
  const ready = page.call(whenWriting, [field, LIMIT_MS], { timeoutMs: LIMIT_MS });
  return page.receiveTyping(undefined, ready);
}

/** A shortcut that opens this field of the window's page. What is typed next in a web page is meant for it. */
export function intoField(field: string, shortcut: Shortcut): Shortcut[] {
  const { take = () => 'before-page' } = shortcut;
  const fromWebPage: Shortcut = {
    ...shortcut,
    leadsAway: true,
    take: (origin) => (origin.place === 'tab' ? take(origin) : undefined),
    run(origin, press) {
      shortcut.run(origin, press);
      return typeInto(origin.window, field);
    },
  };
  return [fromWebPage, shortcut];
}
