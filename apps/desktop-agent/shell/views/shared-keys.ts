import type { SharedKeys } from '../internals.ts';
import type { ReportedKey } from '../pages/keys.in-page.ts';
import type { KeyRule } from '../types/index.ts';
import { applyKeyRules } from './key-rules.ts';
import type { LiveView } from './live-view.ts';

export interface OwnSharedKeys extends SharedKeys {
  readonly rules: readonly KeyRule[];
  /** Carries out a press when one of these rules took it. */
  pressed(live: LiveView, press: ReportedKey): void;
}

export function createSharedKeys(views: () => readonly LiveView[]): OwnSharedKeys {
  let rules: readonly KeyRule[] = [];
  let act: Parameters<SharedKeys['setRules']>[1] = () => {};

  return Object.freeze({
    get rules() {
      return rules;
    },
    async setRules(next: readonly KeyRule[], pressed: Parameters<SharedKeys['setRules']>[1]) {
      rules = next;
      act = pressed;
      await Promise.all(views().map((live) => applyKeyRules(live, [...live.keyRules, ...rules])));
    },
    pressed(live: LiveView, press: ReportedKey) {
      if (press.taken && press.type === 'keyDown' && press.rule >= live.keyRules.length)
        act(press, live.own.window);
    },
  });
}
