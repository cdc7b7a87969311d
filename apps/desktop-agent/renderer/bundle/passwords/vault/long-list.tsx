import type { ComponentChildren } from 'preact';
import { useState } from 'preact/hooks';

/** The height of every row, in pixels. */
const ROW_HEIGHT = 56;
const ROWS_BESIDE_VIEW = 10;

/** A list that scrolls by itself. There may be thousands of rows, and only those near the visible part are drawn. */
export function LongList<Item extends { readonly key: string }>(props: {
  readonly label: string;
  readonly items: readonly Item[];
  readonly row: (item: Item) => ComponentChildren;
}) {
  const { label, items, row } = props;
  const [scrolled, setScrolled] = useState(0);
  const shown = Math.ceil(window.innerHeight / ROW_HEIGHT) + 2 * ROWS_BESIDE_VIEW;
  const first = Math.max(0, Math.min(scrolled - ROWS_BESIDE_VIEW, items.length - shown));
  const last = Math.min(items.length, first + shown);
  return (
    <ul
      aria-label={label}
      className="vault-long-list"
      style={{
        '--row-height': `${ROW_HEIGHT}px`,
        paddingBlockStart: `${first * ROW_HEIGHT}px`,
        paddingBlockEnd: `${(items.length - last) * ROW_HEIGHT}px`,
      }}
      onScroll={({ currentTarget }) => setScrolled(Math.floor(currentTarget.scrollTop / ROW_HEIGHT))}
    >
      {items.slice(first, last).map((item, index) => (
        <li
          key={item.key}
          className="vault-row"
          aria-setsize={items.length}
          aria-posinset={first + index + 1}
        >
          {row(item)}
        </li>
      ))}
    </ul>
  );
}
