import { ChevronLeft, ChevronRight, Minus, Volume2, X } from 'lucide-preact';
import { Component, render } from 'preact';
import type {
  BrowserTabsFeature,
  BrowserTabView,
  TabLabel,
  TabStripInteractions,
  TabStripRenderState,
} from '../../../../contracts/tabs/chrome/tab-strip.ts';
import { HOME_TAB_ID } from '../../../../page/workspace/tab-document.ts';
import { classNames } from '../../../core/controls/class-names.ts';
import { mountStore } from '../../../core/mount.tsx';
import { shallowEqual } from '../../../core/shallow-equal.ts';
import { BrowserTabIcon } from '../tab-icon.tsx';
import { createHoverCard } from './hover-card.tsx';
import { createStripLayout, NO_OVERFLOW, type Overflow } from './strip-layout.ts';
import './strip.css';

const MIDDLE = 1;

const EMPTY: TabStripRenderState = Object.freeze({
  tabs: [],
  draggingId: null,
  closingIds: [],
  enteringIds: [],
  interactions: {},
});

/** The row of tabs, with its hover card and the controls for more tabs than it has room for. */
export function createBrowserTabs(): BrowserTabsFeature {
  const strip = mountStore('browser-tabs-list', EMPTY, (state) => <BrowserTabStrip {...state} />);
  const overflow = mountStore('browser-tab-overflow-controls', NO_OVERFLOW, (state) => (
    <BrowserTabOverflowControls {...state} onScroll={(direction) => layout?.scrollByPage(direction)} />
  ));
  const list = document.getElementById('browser-tabs-list');
  const layout = list && createStripLayout(list, overflow.replace);
  const hoverCard = list && createHoverCard(list, strip.snapshot);

  return Object.freeze<BrowserTabsFeature>({
    render(given) {
      const before = strip.snapshot();
      layout?.beforeRender(before, { ...EMPTY, ...given });
      const now = strip.replace({ ...EMPTY, ...given });
      layout?.afterRender(before, now);
      // After the focus has followed to another tab, which is no question about it: its page is to be seen.
      hoverCard?.afterRender(before);
    },
    renderDropSlot: (element, tab) =>
      render(
        <span className="browser-tab-open">
          <BrowserTabLabel {...tab} />
        </span>,
        element,
      ),
    unmountDropSlot: (element) => render(null, element),
  });
}

const openButtonId = (tabId: string) => `browser-tab-${encodeURIComponent(tabId)}`;

function BrowserTabStrip({ tabs, draggingId, closingIds, enteringIds, interactions }: TabStripRenderState) {
  const owned = tabs.map(({ id }) => openButtonId(id)).join(' ');
  return (
    <div className="browser-tabs-scroll" tabIndex={-1}>
      {/* A tab list may hold nothing but tabs, so it claims them from among their other buttons. */}
      {owned && <div role="tablist" aria-label="Open tabs" aria-owns={owned} />}
      {tabs.map((tab) => (
        <BrowserTabItem
          key={tab.id}
          {...tab}
          isDragging={tab.id === draggingId}
          isEntering={enteringIds.includes(tab.id)}
          isClosing={closingIds.includes(tab.id)}
          interactions={interactions}
        />
      ))}
    </div>
  );
}

interface TabItemProps extends BrowserTabView {
  readonly isDragging: boolean;
  readonly isEntering: boolean;
  readonly isClosing: boolean;
  readonly interactions: TabStripInteractions;
}

/** A tab in the strip. That is drawn with every page list, so a tab that has not changed is skipped. */
class BrowserTabItem extends Component<TabItemProps> {
  override shouldComponentUpdate(next: TabItemProps): boolean {
    return !shallowEqual({ ...this.props }, { ...next });
  }

  override render(tab: TabItemProps) {
    const { id, title, isActive, isPending, interactions: on } = tab;
    const isBusy = isPending || tab.isLoading;
    const canMinimize = (!tab.internal || tab.isTask || id === HOME_TAB_ID) && !isPending && !tab.isBlank;
    const stop = isActive && !isPending ? 0 : -1;
    const only = (act?: (tabId: string) => void) => (event: Event) => {
      event.stopPropagation();
      act?.(id);
    };
    return (
      // biome-ignore lint/a11y/noStaticElementInteractions: the keyboard moves a tab with a shortcut.
      <div
        className={classNames(
          'browser-tab',
          isActive && 'is-active',
          isBusy && 'is-loading',
          tab.isAudible && 'is-audible',
          tab.isIncognito && 'is-incognito',
          tab.isEntering && 'is-entering',
          tab.isClosing && 'is-closing',
          tab.isDragging && 'is-dragging',
        )}
        data-browser-page-id={id}
        draggable={!isPending}
        onDragStart={on.onDragStart}
        onDragOver={on.onDragOver}
        onDrop={on.onDrop}
        onDragEnd={on.onDragEnd}
        onAuxClick={({ button }) => button === MIDDLE && !isPending && on.onClose?.(id)}
      >
        <button
          type="button"
          role="tab"
          id={openButtonId(id)}
          className="browser-tab-open"
          aria-selected={isActive}
          aria-busy={isBusy}
          aria-label={tab.needsAnswer ? `${title}, needs your input` : title}
          aria-controls={tab.isTask ? 'main-surface' : 'browser-webview-stack'}
          data-open-browser-page={id}
          disabled={isPending}
          tabIndex={stop}
          onClick={() => on.onOpen?.(id)}
          onKeyDown={on.onKeyDown}
        >
          <BrowserTabLabel {...tab} />
          {tab.needsAnswer && <span className="browser-tab-question" aria-hidden="true" />}
          {tab.isAudible && <Volume2 size={14} className="browser-tab-audio" aria-hidden="true" />}
        </button>
        {canMinimize && (
          <button
            type="button"
            className="browser-tab-minimize"
            data-minimize-browser-page={id}
            aria-label={`Minimize ${title}`}
            title="Minimize tab · keep it open in your Space"
            tabIndex={stop}
            onClick={only(on.onMinimize)}
          >
            <Minus size={14} aria-hidden="true" />
          </button>
        )}
        {!isPending && (
          <button
            type="button"
            className="browser-tab-close"
            data-close-browser-page={id}
            aria-label={`Close ${title}`}
            tabIndex={stop}
            onClick={only(on.onClose)}
          >
            <X size={14} aria-hidden="true" />
          </button>
        )}
      </div>
    );
  }
}

function BrowserTabLabel(tab: TabLabel) {
  return (
    <>
      <BrowserTabIcon {...tab} loading={tab.isPending || tab.isLoading} incognito={tab.isIncognito} />
      <span className="browser-tab-title" dir="auto">
        {tab.visibleTitle}
      </span>
    </>
  );
}

interface OverflowProps extends Overflow {
  readonly onScroll: (direction: -1 | 1) => void;
}

function BrowserTabOverflowControls({ overflows, atStart, atEnd, hidden, onScroll }: OverflowProps) {
  if (!overflows) return null;
  const scroll = { type: 'button', className: 'ui-icon-button' } as const;
  return (
    <>
      <button {...scroll} aria-label="Scroll tabs left" disabled={atStart} onClick={() => onScroll(-1)}>
        <ChevronLeft size={16} aria-hidden="true" />
      </button>
      <button {...scroll} aria-label="Scroll tabs right" disabled={atEnd} onClick={() => onScroll(1)}>
        <ChevronRight size={16} aria-hidden="true" />
      </button>
      <button
        type="button"
        className="ui-button ui-button--quiet ui-button--compact browser-tab-more"
        aria-label={`${hidden} more. Show ${hidden} tabs outside the visible strip`}
        title="Search all tabs"
        onClick={() => document.getElementById('browser-history-menu')?.click()}
      >
        {hidden} more
      </button>
    </>
  );
}
