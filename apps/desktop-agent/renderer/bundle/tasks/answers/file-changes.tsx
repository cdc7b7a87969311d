interface FileChangesProps {
  /** The file as it will be. */
  readonly text: string;
  /** What changes, line by line; only of a file that was there before. */
  readonly changes: unknown;
}

/** More lines than fit: what is removed further down would go unseen. */
const MOST_IN_SIGHT = 10;
const MARKS: Readonly<Record<string, 'del' | 'ins'>> = { '-': 'del', '+': 'ins' };

/** A text file before it is written: a new one in full, any other as the lines that change. */
export function FileChanges({ text, changes }: FileChangesProps) {
  const whole = (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls.
    <pre className="action-review-text" dir="auto" tabIndex={0}>
      {text || 'The file will be empty.'}
    </pre>
  );
  if (typeof changes !== 'string') return whole;
  return (
    <>
      {changes ? (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls.
        <pre className="action-review-text file-changes" tabIndex={0}>
          {countedChanges(changes.split('\n'))}
          {changes.split('\n').map(changedLine)}
        </pre>
      ) : (
        <p>The file already says exactly this.</p>
      )}
      <details>
        <summary>Whole file</summary>
        {whole}
      </details>
    </>
  );
}

function countedChanges(lines: readonly string[]) {
  if (lines.length <= MOST_IN_SIGHT) return null;
  const count = (mark: string) => lines.filter((line) => line.startsWith(mark)).length;
  return (
    <strong>
      Lines removed: {count('-')}, added: {count('+')}
    </strong>
  );
}

function changedLine(line: string, index: number) {
  const place = /^@@ (\d+) @@$/.exec(line)?.[1];
  if (place) return <small key={index}>Line {place}</small>;
  const Mark = MARKS[line.charAt(0)] ?? 'span';
  return (
    <Mark key={index} dir="auto">
      {line}
    </Mark>
  );
}
