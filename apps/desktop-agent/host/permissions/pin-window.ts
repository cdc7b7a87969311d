// The window in which the person types the PIN of a Bluetooth device.
import type { ShellWindow, Windows } from '#shell/types/index.ts';
import type { Theme } from '../app/theme.ts';
import { askForSecret } from '../page-tools/contract.ts';

/** Undefined when the person cancels, or the question is withdrawn. */
export type AskPin = (
  description: string,
  parent: ShellWindow,
  signal: AbortSignal,
) => Promise<string | undefined>;

export function createPinPrompt(
  windows: Pick<Windows, 'open'>,
  theme: Pick<Theme, 'newWindowBackground'>,
): AskPin {
  return (text, parent, signal) => {
    const question = {
      ...theme.newWindowBackground(),
      title: 'Bluetooth pairing',
      heading: 'Enter Bluetooth PIN',
      text,
      label: 'Device PIN',
      action: 'Pair',
      maxLength: 16,
    };
    return askForSecret(windows, question, parent, signal);
  };
}
