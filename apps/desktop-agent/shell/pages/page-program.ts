import { randomUUID } from 'node:crypto';

import { isByAutomation } from '#shared/browser/automation-input.ts';
import { isSecretField, WAS_PASSWORD } from '#shared/browser/sensitive-fields.ts';
import { shortcutKey } from '#shared/windows/shortcut-key.ts';
import type { KeyRule, PageScript } from '../types/index.ts';
import { claimComposedLetters, keepComposedLetters } from './composition.in-page.ts';
import { sendFormsWhole } from './forms.in-page.ts';
import { createIsolatedEnd, type IsolatedEndSettings } from './isolated-end.in-page.ts';
import { readKeptState, tellKeptState } from './kept-state.in-page.ts';
import { againMark, hideKeptKeys, type KeyboardLoan, PRESSED_AGAIN, watchKeys } from './keys.in-page.ts';
import { observePage } from './observer.in-page.ts';
import { createPageEnd } from './page-end.in-page.ts';
import { markPastPasswords } from './past-passwords.in-page.ts';
import { AGAIN_FORCE, holdPresses } from './presses.in-page.ts';
import { showSuggestions } from './suggestions.in-page.ts';
import { createValueCodec } from './values.in-page.ts';

/** The world beside the page's own in which the shell's scripts run. */
export const WORLD = 'orvanta';

export const KEY_CHANNEL = 'shell:key';
export const PAGE_CHANNEL = 'shell:page';
export const STATE_CHANNEL = 'shell:kept-state';

/** Where a page keeps the presses of the mouse that wait behind keys. */
const PRESSES = 'waitingPresses';
export const TAKE_PRESS = `globalThis.${PRESSES}?.take() ?? null`;
export const PRESS_IS_RELEASED = `globalThis.${PRESSES}?.isReleased() ?? true`;

/** Closes the list of suggestions under a field of the page. */
const CLOSE_SUGGESTIONS = 'closeSuggestions';
export const SUGGEST_NOTHING = `globalThis.${CLOSE_SUGGESTIONS}?.()`;

/** Where a page keeps the place at which it last saw the pointer. */
export const POINTER = 'seenPointer';

/**
 * The length of the pieces in which a program is sent. The engine takes several times as long for one great message.
 */
export const PIECE_LENGTH = 100_000;

/** Names that a page must not guess: new ones for every run of the application. */
const secret = randomUUID().replaceAll('-', '');
export const names: IsolatedEndSettings & { readonly keyRules: string; readonly keyboardLoan: string } = {
  binding: 'tellHost',
  receiver: 'receiveFromHost',
  keyRules: 'keyRules',
  keyboardLoan: 'keyboardLoan',
  pieceLength: PIECE_LENGTH,
  askMark: `ask:${secret}:`,
  askPath: `/.orvanta/${secret}`,
  // The opener of a blank page can overhear this one, so it tells nothing of the others.
  greeting: `hello:${randomUUID()}`,
};

/** What runs first in every document, for the two worlds. `pressedAgain` marks the keys that the host presses again there. */
export function pageProgram(
  scripts: readonly PageScript[],
  pressedAgain: number,
): { isolated: string; page: string } {
  const calls = (world: PageScript['world'], end: string) =>
    scripts
      .filter((script) => script.world === world)
      .map(({ source, frames }) => {
        const call = `try { (${source})(${end}); } catch (error) { console.error(error); }`;
        return frames === 'main' ? `if (${end}.mainFrame) ${call}` : call;
      })
      .join('\n');
  const isWindowPage = pressedAgain === PRESSED_AGAIN.inWindowPage;
  const inPageWorld = scripts.filter((script) => script.world === 'page');
  const channels = (list: typeof inPageWorld) => JSON.stringify(list.flatMap((script) => script.channels));
  const everywhere = inPageWorld.filter(({ frames }) => frames === 'all');
  return {
    isolated: `{
      const pageChannels = window === window.top ? ${channels(inPageWorld)} : ${channels(everywhere)};
      const end = (${createIsolatedEnd})(${JSON.stringify(names)}, pageChannels, ${createValueCodec});
      (${watchKeys})(end, ${JSON.stringify(KEY_CHANNEL)}, ${JSON.stringify(names.keyRules)}, ${JSON.stringify(names.keyboardLoan)}, ${pressedAgain}, ${isWindowPage}, ${shortcutKey}, ${keepComposedLetters}, ${againMark}, ${isByAutomation});
      if (end.mainFrame) (${holdPresses})(end, ${JSON.stringify(KEY_CHANNEL)}, ${JSON.stringify(names.keyboardLoan)}, ${JSON.stringify(PRESSES)}, ${AGAIN_FORCE});
      (${observePage})(end, ${JSON.stringify(PAGE_CHANNEL)}, ${JSON.stringify(POINTER)}, (isForEmbedded) => { ${keepKeysOnArrival(isWindowPage ? 10_000 : 2_000)} }, ${isWindowPage}, ${isByAutomation});
      (${claimComposedLetters})(end);
      (${showSuggestions})(end, ${JSON.stringify(CLOSE_SUGGESTIONS)});
      (${sendFormsWhole})(end);
      (${markPastPasswords})(end, ${JSON.stringify(WAS_PASSWORD)});
      (${tellKeptState})(end, ${JSON.stringify(STATE_CHANNEL)}, ${isSecretField});
      ${calls('isolated', 'end')}
    }`,
    page: `{
      const end = (${createPageEnd})(${JSON.stringify(names.greeting)}, ${createValueCodec});
      (${hideKeptKeys})(end);
      (${readKeptState})(end);
      const connection = end.connection;
      ${calls('page', 'connection')}
    }`,
  };
}

/** Gives the next document at this address what the page had kept with its place, before any script of its own runs. */
export function keptStateProgram(url: string, state: string): string {
  const message = `event ${STATE_CHANNEL}\n${JSON.stringify([url, state])}`;
  return `${names.receiver}(${JSON.stringify(message)})`;
}

export function keyRulesProgram(rules: readonly KeyRule[]): string {
  return `globalThis[${JSON.stringify(names.keyRules)}] = ${JSON.stringify(rules)};`;
}

const LOAN = `globalThis[${JSON.stringify(names.keyboardLoan)}]`;

export function keyboardLoanProgram(loan: KeyboardLoan | null): string {
  return `${LOAN} = ${JSON.stringify(loan)};`;
}

/** Whether the loan's key has been pressed here. */
export const LOAN_IS_USED = `${LOAN}?.key === null`;

/**
 * Has an embedded document keep what is typed until it has the keyboard back and the host knows of all that
 * went astray, or doesn't answer.
 */
const keepKeysOnArrival = (forMs: number) =>
  `if (!(${LOAN}?.until > Date.now())) ${LOAN} = { key: null, kept: 0, until: Date.now() + ${forMs}, isArriving: true }; else if (isForEmbedded) ${LOAN}.isAstray = true;`;

/**
 * Ends what `keepKeysOnArrival` began. False when some are kept already: they are on their way to the host,
 * which ends it with them.
 */
export const FRAME_HAS_KEYS = `!(${LOAN}?.isArriving && ${LOAN}.kept > 0) && (${LOAN}?.isArriving && (${LOAN} = null), true)`;

/**
 * Keeps all keys from the page but those that are pressed again, and the one that automation is just pressing. Goes on
 * counting where it does so already.
 */
export function keepKeysProgram(forMs: number, { hasEarlier = false } = {}): string {
  return `${LOAN} = { key: null, kept: 0, ...(${LOAN}?.until > Date.now() && { key: ${LOAN}.key, kept: ${LOAN}.kept }), until: Date.now() + ${forMs}, isAhead: true, hasEarlier: ${hasEarlier} }; true`;
}

/** Lets the page have its keys again. False, and nothing done, while there are some that the host hasn't heard of. */
export function releaseKeysProgram(heard: number): string {
  return `${LOAN} && ${LOAN}.kept > ${heard} && ${LOAN}.until > Date.now() ? false : ((${LOAN} = null), true)`;
}
