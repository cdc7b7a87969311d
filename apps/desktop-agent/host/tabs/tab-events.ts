/*
 * Carries the life of a tab from its view to listeners over a small bus. createTabEvents keeps one
 * set of listeners per event name, and raiseTabEvents turns the view's own events into emits on
 * that bus. Every listener runs through callTabListener, so one that throws or rejects is logged
 * and the others still run.
 */
import { isWebUrl } from '#shared/tabs/addresses.ts';
import type { Off } from '#shell/types/index.ts';
import type { Tab } from './tab.ts';
import { callTabListener } from './tab-listeners.ts';

/** The life of a website's tab in five steps. Only web addresses are told of. */
export interface TabEventPayloads {
  opened: { readonly tab: Tab };
  navigating: { readonly tab: Tab; readonly url: string };
  /** Scripts can run in the document. */
  ready: { readonly tab: Tab; readonly url: string };
  navigated: { readonly tab: Tab; readonly url: string; readonly title: string };
  closed: { readonly tab: Tab };
}

type TabEventName = keyof TabEventPayloads;

export const TAB_EVENTS: readonly TabEventName[] = ['opened', 'navigating', 'ready', 'navigated', 'closed'];

export interface TabEvents {
  on<Name extends TabEventName>(name: Name, listener: (event: TabEventPayloads[Name]) => unknown): Off;
  emit<Name extends TabEventName>(name: Name, event: TabEventPayloads[Name]): void;
}

export function createTabEvents(): TabEvents {
  const listeners = new Map(TAB_EVENTS.map((name) => [name, new Set<(event: never) => unknown>()]));
  return Object.freeze({
    on(name, listener) {
      const named = listeners.get(name);
      if (!named) throw new Error(`Unknown tab event: ${name}`);
      named.add(listener);
      return () => void named.delete(listener);
    },
    emit(name, event) {
      // Goes over a copy: a listener added during an emit first hears the next one, and one
      // removed meanwhile is still called this time.
      for (const listener of [...(listeners.get(name) ?? [])])
        callTabListener(name, () => listener(event as never));
    },
  } satisfies TabEvents);
}

/** Raises a new tab's events on a bus, from now until its view is gone. */
export function raiseTabEvents(tab: Tab, events: TabEvents): void {
  const { view } = tab;
  // Emitted at once and kept nowhere, so a listener must already be on the bus to hear it. Unlike
  // the three page events, this and `closed` are not filtered by address.
  events.emit('opened', { tab });
  view.on('navigation-started', ({ url, mainFrame, inPage }) => {
    if (mainFrame && !inPage && isWebUrl(url)) events.emit('navigating', { tab, url });
  });
  view.on('dom-ready', ({ mainFrame }) => {
    if (mainFrame && isWebUrl(tab.currentUrl)) events.emit('ready', { tab, url: tab.currentUrl });
  });
  view.on('loaded', ({ mainFrame }) => {
    if (mainFrame && isWebUrl(tab.currentUrl))
      events.emit('navigated', { tab, url: tab.currentUrl, title: view.state.title });
  });
  view.on('closed', () => events.emit('closed', { tab }));
}
