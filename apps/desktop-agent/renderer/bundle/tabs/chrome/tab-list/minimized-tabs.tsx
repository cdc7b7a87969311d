import { PanelsTopLeft } from 'lucide-preact';
import { pluralize } from '#shared/text/pluralize.ts';
import type { MinimizedTabsFeature, TabListState } from '../../../../contracts/tabs/chrome/tab-strip.ts';
import { isMac, shortcutText } from '../../../../page/utilities/platform.ts';
import { flushSync } from '../../../core/flush-sync.ts';
import { createObservableStore, useObservableStore } from '../../../core/observable-store.ts';
import { TabListDialog } from './tab-list-dialog.tsx';
import './tab-list.css';

const store = createObservableStore<TabListState>({
  pages: [],
  closed: [],
  open: false,
  announcement: '',
  announcementVisible: true,
});

const update = (fields: Partial<TabListState>) => void flushSync(() => store.patch(fields));

export const minimizedTabs = Object.freeze<MinimizedTabsFeature>({
  update,
  open: (fields) => update({ ...fields, open: true }),
  close: () => update({ open: false }),
  announce: (announcement, { visible = true } = {}) => update({ announcement, announcementVisible: visible }),
});

/** The sidebar's way to the list of all tabs. */
export function TabsButton() {
  const { pages, open, onOpen } = useObservableStore(store);
  return (
    <button
      type="button"
      id="minimized-tabs-button"
      className="ui-menu-item minimized-tabs-button"
      aria-label={pages.length > 0 ? `Tabs, ${pluralize(pages.length, 'item')}` : 'Tabs'}
      aria-haspopup="dialog"
      aria-expanded={open}
      aria-keyshortcuts={isMac() ? 'Meta+Shift+A' : 'Control+Shift+A'}
      data-tooltip={`Tabs · ${shortcutText('A', { shift: true })}`}
      data-tooltip-always="true"
      onClick={() => onOpen?.()}
    >
      <PanelsTopLeft size={18} aria-hidden="true" />
      <span className="minimized-tabs-label">Tabs</span>{' '}
      {pages.length > 0 && <span className="pill">{pages.length}</span>}
    </button>
  );
}

/** Stands beside the tabs, where neither a web page nor a hidden sidebar keeps it from being seen and heard. */
export function TabListAnnouncement() {
  const { announcement, announcementVisible } = useObservableStore(store);
  const isSeen = announcement && announcementVisible;
  return (
    <span role="status" className={isSeen ? 'pill is-failed minimized-tabs-announcement' : 'visually-hidden'}>
      {announcement}
    </span>
  );
}

export function TabList() {
  const state = useObservableStore(store);
  return state.open ? <TabListDialog {...state} /> : null;
}
