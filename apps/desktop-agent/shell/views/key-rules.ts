import type { EngineSession } from '../engine/connection.ts';
import { ignoreGone } from '../engine/errors.ts';
import { keyRulesProgram, WORLD } from '../pages/page-program.ts';
import type { KeyRule } from '../types/index.ts';
import type { LiveView } from './live-view.ts';

/** The script that gives a session's documents their rules; a new one takes the place of the last. */
const scripts = new WeakMap<EngineSession, string>();

/** Sets the rules for keys in the documents to come. */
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

/** Sets the rules for keys, also in the documents that are there now. */
export async function applyKeyRules(live: LiveView, rules: readonly KeyRule[]): Promise<void> {
  await Promise.all([
    ...[...live.documents].map((session) => installKeyRules(session, rules).catch(ignoreGone)),
    ...live.frames.all.map((frame) => frame.evaluate(keyRulesProgram(rules)).catch(ignoreGone)),
  ]);
}
