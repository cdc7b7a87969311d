interface FileChangesProps {
  /** The file as it will be. */
  readonly text: string;
  /** What changes, line by line; only of a file that was there before. */
  readonly changes: unknown;
}

/** More lines than fit: what is removed further down would go unseen. */
const MOST_IN_SIGHT = 10;
/** How many characters that stay are shown on each side of a change within a long line. */
const AROUND = 120;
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
  const lines = changes.split('\n');
  const others = counterparts(lines);
  return (
    <>
      {changes ? (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls.
        <pre className="action-review-text file-changes" tabIndex={0}>
          {countedChanges(lines)}
          {lines.map((line, index) => changedLine(line, index, others.get(index)))}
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

/** For each removed line the one that takes its place, and the other way round. */
function counterparts(lines: readonly string[]): ReadonlyMap<number, string> {
  const others = new Map<number, string>();
  let removed: number[] = [];
  for (const [index, line] of lines.entries()) {
    if (line.startsWith('-')) {
      if (!lines[index - 1]?.startsWith('-')) removed = [];
      removed.push(index);
    } else if (line.startsWith('+')) {
      const before = removed.shift();
      if (before === undefined) continue;
      others.set(before, line);
      others.set(index, lines[before] ?? '');
    } else removed = [];
  }
  return others;
}

function changedLine(line: string, index: number, other?: string) {
  const place = /^@@ (\d+) @@$/.exec(line)?.[1];
  if (place) return <small key={index}>Line {place}</small>;
  const Mark = MARKS[line.charAt(0)] ?? 'span';
  return (
    <Mark key={index} dir="auto">
      {other === undefined ? line : <ChangedWords line={line} other={other} />}
    </Mark>
  );
}

/** A line with the words marked that its counterpart has otherwise. Of a long one only what is near them is shown. */
function ChangedWords({ line, other }: { readonly line: string; readonly other: string }) {
  const [text, old] = [line.slice(1), other.slice(1)];
  const shorter = Math.min(text.length, old.length);
  let start = 0;
  while (start < shorter && text[start] === old[start]) start++;
  start -=
    /[\p{L}\p{M}\p{N}\ud800-\udbff]*$/u.exec(text.slice(Math.max(0, start - 40), start))?.[0].length ?? 0;
  let end = 0;
  while (end < shorter - start && text.at(-1 - end) === old.at(-1 - end)) end++;
  end -=
    /^[\p{L}\p{M}\p{N}\udc00-\udfff]*/u.exec(text.slice(text.length - end).slice(0, 40))?.[0].length ?? 0;
  const [before, after] = [text.slice(0, start), text.slice(text.length - end)];
  if (!before && !after) return <>{line}</>;
  const changed = text.slice(start, text.length - end);
  return (
    <>
      {line.charAt(0)}
      {before.length > 2 * AROUND ? `…${before.slice(-AROUND).toWellFormed()}` : before}
      {changed && <mark>{changed}</mark>}
      {after.length > 2 * AROUND ? `${after.slice(0, AROUND).toWellFormed()}…` : after}
    </>
  );
}
