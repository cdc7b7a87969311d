import { useState } from 'preact/hooks';
import { WritingMark } from './writing-mark.tsx';

/** As long as the chip takes to widen. */
const OPEN_MS = 200;

/** The small button over a document. It widens, and only then asks for the panel. */
export function LauncherChip({ launch }: { readonly launch: () => Promise<{ readonly ok: boolean }> }) {
  const [isOpening, setOpening] = useState(false);

  async function press(): Promise<void> {
    if (isOpening) return;
    setOpening(true);
    const isStill = window.matchMedia('(prefers-reduced-motion: reduce)').matches;
    if (!isStill) await new Promise((resolve) => setTimeout(resolve, OPEN_MS));
    const answer = await launch().catch(() => undefined);
    if (answer?.ok !== true) setOpening(false);
  }

  return (
    <button
      type="button"
      className={isOpening ? 'panel-chip is-opening' : 'panel-chip'}
      aria-label="AI Write"
      title="AI Write (Alt+Shift+A)"
      onClick={press}
    >
      <WritingMark />
      <span aria-hidden="true">AI Write</span>
    </button>
  );
}
