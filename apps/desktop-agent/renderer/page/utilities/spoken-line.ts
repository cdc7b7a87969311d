const STAYS_MS = 3_000;

/**
 * Fills a live region that nobody sees. It is emptied when it has been read out: a screen reader takes a region that
 * comes back from behind a dialog for a new one, and would say old news again.
 */
export function createSpokenLine(fill: (text: string) => void): (text: string) => void {
  let emptying: ReturnType<typeof setTimeout> | undefined;
  return (text) => {
    clearTimeout(emptying);
    fill(text);
    if (text) emptying = setTimeout(fill, STAYS_MS, '');
  };
}
