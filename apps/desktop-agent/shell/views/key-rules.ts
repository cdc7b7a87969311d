import { setTimeout as sleep } from 'node:timers/promises';
import type { EngineSession } from '../engine/connection.ts';
import { ignoreGone } from '../engine/errors.ts';
import type { KeyboardLoan } from '../pages/keys.in-page.ts';
import { keyboardLoanProgram, keyRulesProgram, WORLD } from '../pages/page-program.ts';
import type { KeyRule, KeyStroke } from '../types/index.ts';
import type { LiveView } from './live-view.ts';

/** A frame that hangs must not hold up the input for the others. */
const LOAN_PATIENCE_MS = 500;

/** Who hears the stray keys of a window while its keyboard is lent. */
const catchers = new WeakMap<LiveView['own'], { loan: KeyboardLoan; hear: (stroke: KeyStroke) => void }>();

/** The script that gives a session's documents their rules; a new one takes the place of the last. */
const scripts = new WeakMap<EngineSession, string>();

/** For the documents to come. */
export async function installKeyRules(
  session: EngineSession,
  rules: readonly KeyRule[],
  runImmediately = false,
): Promise<void> {
  const { identifier } = await session.send('Page.addScriptToEvaluateOnNewDocument', {
    source: keyRulesProgram(rules),
    worldName: WORLD,
    runImmediately,
  });
  const last = scripts.get(session);
  scripts.set(session, identifier);
  if (last !== undefined)
    await session.send('Page.removeScriptToEvaluateOnNewDocument', { identifier: last });
}

/** For those that are there now as well. */
export async function applyKeyRules(live: LiveView, rules: readonly KeyRule[]): Promise<void> {
  await Promise.all([
    ...[...live.documents].map((session) => installKeyRules(session, rules).catch(ignoreGone)),
    ...live.frames.all.map((frame) => frame.evaluate(keyRulesProgram(rules)).catch(ignoreGone)),
  ]);
}

export async function catchStrayKeys(
  live: LiveView,
  loan: KeyboardLoan,
  hear: (stroke: KeyStroke) => void,
): Promise<() => Promise<void>> {
  async function tell(state: KeyboardLoan | null): Promise<void> {
    const told = Promise.allSettled(
      live.frames.all.map((frame) => frame.evaluate(keyboardLoanProgram(state))),
    );
    await Promise.race([told, sleep(LOAN_PATIENCE_MS, undefined, { ref: false })]);
  }
  const catcher = { loan, hear };
  catchers.set(live.own, catcher);
  await tell(loan);
  return async () => {
    await tell(null);
    if (catchers.get(live.own) === catcher) catchers.delete(live.own);
  };
}

/** A key came to a view, or to the frame page of its window, that it was not meant for. */
export function hearStrayKey(live: LiveView, stroke: KeyStroke, at: 'view' | 'frame-page'): void {
  const catcher = catchers.get(live.own);
  // Nobody has borrowed the keyboard: the engine has lost it on its way to this view, and would never bring it there.
  if (!catcher && at === 'frame-page') live.own.link.command('focus', live.key, false).catch(ignoreGone);
  // The frame page cannot tell automation's key from the person's, and that one must never reach the person's page.
  if (at === 'view' || stroke.key !== catcher?.loan.key) catcher?.hear(stroke);
}
