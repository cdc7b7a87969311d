import { createEpoch } from '#shared/epoch.ts';
import type { ObservableStore } from '../../../contracts/observable.ts';
import type { VaultState } from './vault-controller.ts';

const SHOWN_MS = 30_000;

/** Shows passwords in plain text, for half a minute at most, and until the person turns to something else. */
export function createSecretsInView({ patch, snapshot }: ObservableStore<VaultState>) {
  /** Begins anew with whatever the person turns to: an answer that comes later is not shown. */
  const turns = createEpoch();
  /** A password that the host has given, until the page has the keyboard again. */
  let revealed: { readonly password: string; readonly until: number; isWanted(): boolean } | undefined;
  let hiding: ReturnType<typeof setTimeout> | undefined;

  function hide(): void {
    revealed = undefined;
    clearTimeout(hiding);
    const { editor } = snapshot();
    patch({ revealed: null, ...(editor && { editor: { ...editor, isPasswordShown: false } }) });
  }

  function hideSoon(): void {
    clearTimeout(hiding);
    hiding = setTimeout(hide, SHOWN_MS);
  }

  /** Shows the password once the page has the keyboard. The system may still have that when its question is answered. */
  function showRevealed(): void {
    if (!revealed) return;
    const { password, until, isWanted } = revealed;
    if (!isWanted() || document.hidden || Date.now() >= until) hide();
    else if (document.hasFocus()) {
      revealed = undefined;
      patch({ revealed: password });
    }
  }

  return {
    hide,
    hideSoon,
    showRevealed,
    reveal(password: string): void {
      revealed = { password, until: Date.now() + SHOWN_MS, isWanted: turns.watch() };
      hideSoon();
      showRevealed();
    },
    /** Hides everything, and also what was asked for and is yet to come. */
    turnAway(): void {
      turns.begin();
      hide();
    },
    /** Gives what tells later whether the person has turned to something else. */
    watch: turns.watch,
  };
}
