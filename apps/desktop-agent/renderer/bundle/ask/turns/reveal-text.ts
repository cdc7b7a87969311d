import { prefersReducedMotion } from '../../../page/utilities/reduced-motion.ts';

const STEP_MS = 32;
const DURATION_MS = { least: 300, most: 2400, perCharacter: 2 };

export interface TextRevealOptions {
  readonly signal: AbortSignal;
  /** Gets the whole text so far. */
  readonly onProgress: (text: string) => void;
}

/** Shows a ready answer word by word, as if it were being written. Fails with the signal's reason. */
export async function revealTextProgressively(
  text: string,
  { signal, onProgress }: TextRevealOptions,
): Promise<void> {
  signal.throwIfAborted();
  const words = text.match(/\s+|\S+\s*/g) ?? [];
  if (words.length < 2 || prefersReducedMotion()) return onProgress(text);

  const duration = Math.min(
    DURATION_MS.most,
    Math.max(DURATION_MS.least, DURATION_MS.perCharacter * text.length),
  );
  const begun = performance.now();
  for (let shown = 0; ; ) {
    const due = Math.max(1, Math.ceil((words.length * (performance.now() - begun)) / duration));
    if (due > shown) onProgress(words.slice(0, due).join(''));
    shown = due;
    if (shown >= words.length) return;
    await new Promise((resolve) => setTimeout(resolve, STEP_MS));
    signal.throwIfAborted();
  }
}
