import { createEpoch } from '#shared/epoch.ts';
import type { DemonstrationOptions } from '../../../contracts/tasks/composer/task-starter.ts';

const BETWEEN_LETTERS_MS = 18;
const BEFORE_SUBMITTING_MS = 220;
const SUBMITTING_MS = 180;

export interface PromptDemoView {
  setText(text: string): void;
  setSubmitting(isSubmitting: boolean): void;
  focus(): void;
  blur(): void;
}

export interface PromptDemoSources {
  readonly view: PromptDemoView;
  readonly prefersReducedMotion: () => boolean;
  readonly wait: (ms: number) => Promise<unknown>;
}

/** Types a prompt before the user's eyes. At most one demonstration runs, and any touch of the field ends it. */
export function createTypedPromptDemo({ view, prefersReducedMotion, wait }: PromptDemoSources) {
  const demonstrations = createEpoch();
  let isRunning = false;

  function cancel(): void {
    if (!isRunning) return;
    isRunning = false;
    demonstrations.begin();
    view.setSubmitting(false);
  }

  async function demonstrate(
    text: string,
    { isActive = () => true }: DemonstrationOptions = {},
  ): Promise<boolean> {
    const prompt = text.trim();
    if (!prompt || !isActive()) return false;
    cancel();
    isRunning = true;
    const isCurrent = demonstrations.begin();
    try {
      return await play(prompt, () => isCurrent() && isActive());
    } finally {
      if (isCurrent()) cancel();
    }
  }

  async function play(prompt: string, isLive: () => boolean): Promise<boolean> {
    view.setText('');
    view.focus();
    if (prefersReducedMotion()) view.setText(prompt);
    else if (!(await type(prompt, isLive))) return false;
    if (!isLive()) return false;
    view.setSubmitting(true);
    await wait(SUBMITTING_MS);
    if (!isLive()) return false;
    view.setText('');
    view.blur();
    return true;
  }

  async function type(prompt: string, isLive: () => boolean): Promise<boolean> {
    let typed = '';
    for (const letter of prompt) {
      if (!isLive()) return false;
      typed += letter;
      view.setText(typed);
      await wait(BETWEEN_LETTERS_MS);
    }
    await wait(BEFORE_SUBMITTING_MS);
    return true;
  }

  return Object.freeze({ demonstrate, cancel });
}
