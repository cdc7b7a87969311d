import { ChevronRight, Search, X } from 'lucide-preact';
import type { ComponentChildren } from 'preact';
import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import type { TabListEntry, TabListState } from '../../../../contracts/tabs/chrome/tab-strip.ts';
import { shortcutText } from '../../../../page/utilities/platform.ts';
import { tabCount } from '../../../../page/workspace/tab-document.ts';
import { Button } from '../../../core/controls/button.tsx';
import { classNames } from '../../../core/controls/class-names.ts';
import { flushSync } from '../../../core/flush-sync.ts';
import { keepFocusWithin } from '../../../core/keep-focus.ts';
import { useModal } from '../../../core/modal.ts';
import { BrowserTabIcon } from '../tab-icon.tsx';

/** The list of all tabs of the window, to search, open and close them, and of those closed lately. */
export function TabListDialog({ pages, closed, onDismiss, onRestore, onClose }: TabListState) {
  const dialog = useRef<HTMLDivElement>(null);
  const field = useRef<HTMLInputElement>(null);
  const [text, setText] = useState('');
  const [notice, setNotice] = useState('');
  const [isExpanded, setExpanded] = useState(false);
  const [isBusy, setBusy] = useState(false);
  const [selectedIds, setSelectedIds] = useState<readonly string[]>([]);

  const query = text.trim().toLowerCase();
  const matches = ({ title, url, searchText, spaceName }: TabListEntry) =>
    [title, url, searchText, spaceName].join(' ').toLowerCase().includes(query);
  const [openRows, closedRows] = [pages.filter(matches), closed.filter(matches)];
  const showsClosed = isExpanded || query !== '';
  const closable = openRows.filter((entry) => entry.closable);
  const selected = pages.filter((entry) => entry.closable && selectedIds.includes(entry.id));
  const rowButtons = () => [
    ...(dialog.current?.querySelectorAll<HTMLElement>('.minimized-tab-restore') ?? []),
  ];

  useModal(dialog);
  useLayoutEffect(() => field.current?.focus(), []);

  function clearSelection(): void {
    setSelectedIds([]);
    field.current?.focus();
  }

  /** `neighbours` may take the focus when the row that had it is gone. */
  async function close(
    entries: readonly TabListEntry[],
    neighbours: readonly (HTMLElement | undefined)[] = [],
  ) {
    if (isBusy || !onClose) return;
    setBusy(true);
    setNotice('');
    const trouble = await onClose(entries).then(
      ({ failed }) => (failed > 0 ? `Could not close ${tabCount(failed)}. Please try again.` : ''),
      () => 'Could not close tabs. Please try again.',
    );
    flushSync(() => {
      setNotice(trouble);
      setBusy(false);
    });
    if (dialog.current?.contains(dialog.current.ownerDocument.activeElement)) return;
    (neighbours.find((button) => button?.isConnected) ?? field.current)?.focus();
  }

  function closeRow(entry: TabListEntry): void {
    const [buttons, index] = [rowButtons(), openRows.indexOf(entry)];
    void close([entry], [buttons[index + 1], buttons[index - 1]]);
  }

  function handleKey(event: KeyboardEvent): void {
    const { key, target } = event;
    if (dialog.current) keepFocusWithin(dialog.current, event);
    if (key === 'Escape') {
      if (selected.length > 0) clearSelection();
      else onDismiss?.();
    } else if (key === 'ArrowDown' || key === 'ArrowUp') {
      const buttons = rowButtons();
      const at = buttons.findIndex((button) => button.closest('tr')?.contains(target as Node));
      buttons.at(key === 'ArrowDown' ? (at + 1) % buttons.length : Math.max(at, 0) - 1)?.focus();
    } else if (key === 'Enter' && target === field.current && !event.isComposing) {
      const first = openRows[0] ?? (showsClosed ? closedRows[0] : undefined);
      if (first) onRestore?.(first);
    } else return;
    event.preventDefault();
    event.stopPropagation();
  }

  const row = (entry: TabListEntry) => (
    <TabRow
      key={`${entry.id}:${entry.closedAt}`}
      entry={entry}
      isBusy={isBusy}
      isSelected={selected.includes(entry)}
      closesByKey={selected.length === 0}
      onToggle={() =>
        setSelectedIds((ids) =>
          ids.includes(entry.id) ? ids.filter((id) => id !== entry.id) : [...ids, entry.id],
        )
      }
      onRestore={() => onRestore?.(entry)}
      onClose={() => closeRow(entry)}
    />
  );
  const areAllSelected = closable.every((entry) => selected.includes(entry));

  return (
    <div
      className="minimized-tabs-backdrop"
      onPointerDown={({ target, currentTarget }) => target === currentTarget && onDismiss?.()}
    >
      <div
        ref={dialog}
        className="ui-popover minimized-tabs-dialog"
        role="dialog"
        aria-modal="true"
        aria-labelledby="minimized-tabs-title"
        tabIndex={-1}
        onKeyDown={handleKey}
      >
        <div className="minimized-tabs-header">
          <h2 id="minimized-tabs-title">Tabs</h2>
          <button type="button" className="ui-icon-button" aria-label="Close tab list" onClick={onDismiss}>
            <X size={16} aria-hidden="true" />
          </button>
        </div>
        <div className="minimized-tabs-search">
          <Search size={16} aria-hidden="true" />
          <input
            ref={field}
            type="text"
            className="ui-field"
            aria-label="Search tabs"
            placeholder="Search tabs…"
            autocomplete="off"
            spellcheck={false}
            value={text}
            onInput={({ currentTarget }) => {
              setText(currentTarget.value);
              setNotice('');
              setSelectedIds([]);
            }}
          />
        </div>
        <p className="minimized-tabs-notice" role="status">
          {notice}
        </p>
        <div className="minimized-tabs-results">
          {openRows.length > 0 && (
            <section>
              <div className="minimized-tabs-head">
                <MinimizedTabCheckbox
                  name={closable.length > 0 ? 'Select all tabs' : ''}
                  checked={areAllSelected}
                  isMixed={!areAllSelected && selected.length > 0}
                  disabled={isBusy}
                  onToggle={() => setSelectedIds(areAllSelected ? [] : closable.map(({ id }) => id))}
                />
                <h3>Open</h3>
              </div>
              <Rows name="Open tabs">{openRows.map(row)}</Rows>
            </section>
          )}
          {closedRows.length > 0 && (
            <section>
              <button
                type="button"
                className="minimized-tabs-head"
                aria-expanded={showsClosed}
                disabled={query !== ''}
                onClick={() => setExpanded(!isExpanded)}
              >
                <ChevronRight size={16} aria-hidden="true" />
                Recently closed <span className="pill">{closedRows.length}</span>
              </button>
              {showsClosed && <Rows name="Recently closed tabs">{closedRows.map(row)}</Rows>}
            </section>
          )}
          {openRows.length + closedRows.length === 0 && (
            <p className="minimized-tabs-empty">
              <strong>{text ? 'No matching tabs' : 'No open tabs'}</strong>
              {text ? 'Try another title or website.' : 'Open a tab to find it here.'}
            </p>
          )}
        </div>
        <Footer
          count={selected.length}
          isBusy={isBusy}
          onClear={clearSelection}
          onClose={() => close(selected)}
        />
      </div>
    </div>
  );
}

/**
 * The rows of the list, as a grid. That leaves the arrow keys to us: in a plain list of buttons a screen
 * reader takes them for its own reading.
 */
function Rows({ name, children }: { readonly name: string; readonly children: ComponentChildren }) {
  return (
    // biome-ignore lint/a11y/noNoninteractiveElementToInteractiveRole: its cells hold what is pressed.
    <table role="grid" className="minimized-tabs-rows" aria-label={name}>
      {children}
    </table>
  );
}

interface TabRowProps {
  readonly entry: TabListEntry;
  readonly isBusy: boolean;
  readonly isSelected: boolean;
  readonly closesByKey: boolean;
  readonly onToggle: () => void;
  readonly onRestore: () => void;
  readonly onClose: () => void;
}

function TabRow({ entry, isBusy, isSelected, closesByKey, onToggle, onRestore, onClose }: TabRowProps) {
  const title = entry.title || 'Untitled tab';
  const detail = [minimizedTabHostLabel(entry), entry.audible && 'Playing audio'].filter(Boolean).join(' · ');

  function closeByKey(event: KeyboardEvent): void {
    if (!entry.closable || !closesByKey || (event.key !== 'Delete' && event.key !== 'Backspace')) return;
    event.preventDefault();
    onClose();
  }

  const button = { type: 'button', disabled: isBusy, onKeyDown: closeByKey } as const;
  return (
    <tr className={classNames('minimized-tab-item', isSelected && 'is-selected')} data-state={entry.state}>
      <td>
        <MinimizedTabCheckbox
          name={entry.closable ? `Select ${title}` : ''}
          checked={isSelected}
          disabled={isBusy}
          onToggle={onToggle}
        />
      </td>
      <td>
        <button {...button} className="minimized-tab-restore" onClick={onRestore}>
          <BrowserTabIcon {...entry} />
          <span>
            <strong dir="auto">{title}</strong>
            <small>{detail}</small>
          </span>
        </button>
      </td>
      {entry.closable && (
        <td>
          <button {...button} className="ui-icon-button" aria-label={`Close ${title}`} onClick={onClose}>
            <X size={14} aria-hidden="true" />
          </button>
        </td>
      )}
    </tr>
  );
}

function minimizedTabHostLabel({ incognito, url }: TabListEntry): string {
  if (incognito) return 'Incognito';
  const address = URL.parse(url);
  // The application's own pages say all in their title.
  if (address?.protocol === 'orvanta:') return '';
  if (address?.protocol === 'file:') return 'Local file';
  return address ? address.host || 'New tab' : '';
}

interface CheckboxProps {
  /** Without one it only holds its place. */
  readonly name: string;
  readonly checked: boolean;
  readonly isMixed?: boolean;
  readonly disabled: boolean;
  readonly onToggle: () => void;
}

function MinimizedTabCheckbox({ name, checked, isMixed = false, disabled, onToggle }: CheckboxProps) {
  if (!name) return <span className="minimized-tab-checkbox" />;
  return (
    <label className="minimized-tab-checkbox">
      <input
        type="checkbox"
        aria-label={name}
        checked={checked}
        indeterminate={isMixed}
        disabled={disabled}
        onChange={onToggle}
      />
    </label>
  );
}

interface FooterProps {
  readonly count: number;
  readonly isBusy: boolean;
  readonly onClear: () => void;
  readonly onClose: () => unknown;
}

function Footer({ count, isBusy, onClear, onClose }: FooterProps) {
  if (count === 0)
    return (
      <div className="minimized-tabs-footer">
        <span>↑ ↓ to browse · ↵ to open</span>
        Open anytime <kbd>{shortcutText('A', { shift: true })}</kbd>
      </div>
    );
  return (
    <div className="minimized-tabs-footer is-selecting">
      <span role="status">{tabCount(count)} selected</span>
      <Button type="button" size="compact" disabled={isBusy} onClick={onClear}>
        Clear selection
      </Button>
      <Button type="button" size="compact" variant="primary" disabled={isBusy} onClick={onClose}>
        {isBusy ? 'Working…' : `Close ${tabCount(count)}`}
      </Button>
    </div>
  );
}
