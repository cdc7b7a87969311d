/*
 * Takes a tab out of the strip on request and shows where it went. The tab is first left if it is
 * on screen, then put away: by the host for a page, by a mark on its record for a task. After that
 * the focus moves to the active tab, the result is announced, and a copy of the tab flies to the
 * place where it can be restored. The copy has to be made before the tab is put away, and its
 * target is looked up afterwards.
 */
import type { BrowserTabView } from '../../../contracts/tabs/chrome/tab-strip.ts';
import { prefersReducedMotion } from '../../../page/utilities/reduced-motion.ts';
import { HOME_TAB_ID } from '../../../page/workspace/tab-document.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';
import { successorOf } from './tab-order.ts';

/** Gives the function that takes a tab out of the strip while it stays open in its Space. */
export function createMinimizing(page: PageParts): (tabId: string) => Promise<void> {
  const { browser, taskTabs } = page.stores;
  const list = feature('minimizedTabs');
  // The ids on their way out. They stop a second request for the same tab, and successorOf gets
  // them along with the order when a new tab to show is chosen.
  const minimizing = new Set<string>();

  async function putAway({ id, isActive, isTask, taskId }: BrowserTabView): Promise<boolean> {
    // The host never minimizes the page on screen.
    if (isActive) {
      const order = page.tabStrip.renderedTabs().map((tab) => tab.id);
      // Awaited, so that the other page is opened before the host is asked. Home steps in when
      // there is no successor.
      await page.browser.openExistingBrowserPage(successorOf(order, id, minimizing) || HOME_TAB_ID);
    }
    if (!isTask) {
      const answer = await window.orvanBrowser?.minimizePage?.(id);
      if (answer?.ok) page.browser.handleOpenBrowserPages(answer.pages);
      // Without a bridge or a positive answer this is false, and the caller announces the failure.
      return answer?.ok === true;
    }
    const record = taskTabs.get(taskId);
    if (!record || record.detached) return false;
    // The record is changed directly, so the strip has to be rendered again for it to show.
    record.minimized = true;
    page.browser.renderOpenBrowserPages();
    return true;
  }

  return async function minimize(tabId) {
    const tab = page.tabStrip.renderedTabs().find(({ id }) => id === tabId);
    // These tabs are passed over without a message. Of the internal ones, task tabs alone can be
    // minimized.
    if (!tab || minimizing.has(tabId) || tab.isPending || tab.isBlank || (tab.internal && !tab.isTask))
      return;
    minimizing.add(tabId);
    list.announce('');
    const flight = prepareFlight(tab);
    // A rejection becomes false, so the id is released below and the tab can be tried again.
    const isMinimized = await putAway(tab).catch(() => false);
    minimizing.delete(tabId);
    if (!isMinimized) return list.announce('Could not minimize this tab. Please try again.');
    focusActiveTab();
    list.announce('Tab minimized. Restore it from Tabs.', { visible: false });
    const target = flightTarget(tabId, Boolean(browser.listedPage(tabId)?.mediaProvider));
    // The animation is an extra: without a copy or a visible target the tab is minimized all the
    // same.
    if (flight && target && !prefersReducedMotion()) await fly(flight, target);
  };
}

export function focusActiveTab(): void {
  document
    .querySelector<HTMLElement>('.browser-tab.is-active > .browser-tab-open')
    ?.focus({ preventScroll: true });
}

/** A likeness of the tab at its place, taken while it is still there. */
function prepareFlight({ id, title }: BrowserTabView): HTMLElement | undefined {
  // The id is escaped because it may hold characters that would end the quoted value in the
  // selector.
  const item = document.querySelector(`.browser-tab[data-browser-page-id="${CSS.escape(id)}"]`);
  if (!item) return undefined;
  const { left, top, width, height } = item.getBoundingClientRect();
  const flight = Object.assign(document.createElement('div'), {
    className: 'minimized-tab-flight',
    ariaHidden: 'true',
  });
  flight.style.cssText = `left: ${left}px; top: ${top}px; width: ${width}px; height: ${height}px`;
  flight.append(item.querySelector('.browser-tab-icon')?.cloneNode(true) ?? '', title);
  return flight;
}

/** Where the user finds the tab again: the first of these that can be seen. */
function flightTarget(pageId: string, playsMusic: boolean): Element | undefined {
  // The ~= matches one whole id in a list separated by spaces, as one app may stand for several
  // minimized pages.
  const savedApp = `.saved-app-item.has-minimized-tab[data-minimized-page-ids~="${CSS.escape(pageId)}"] .saved-app-open`;
  return [
    ...(playsMusic ? ['#sidebar-media-open'] : []),
    savedApp,
    '#minimized-tabs-button',
    '#browser-history-menu',
  ]
    .flatMap((selector) => document.querySelector(selector) ?? [])
    .find((element) => element.checkVisibility());
}

/**
 * Moves the copy from centre to centre while it shrinks to the target's width. A copy 200px wide
 * at left 100 and an icon 20px wide at left 20 have their centres at 200 and 30: it travels -170px
 * across, passes -102px in the middle frame and ends at scale 0.1.
 */
async function fly(flight: HTMLElement, target: Element): Promise<void> {
  document.body.append(flight);
  const from = flight.getBoundingClientRect();
  const to = (target.querySelector('.saved-app-icon, svg') ?? target).getBoundingClientRect();
  const across = to.left + to.width / 2 - (from.left + from.width / 2);
  const down = to.top + to.height / 2 - (from.top + from.height / 2);
  // A property that is missing, not a number or zero gives 440 milliseconds.
  const duration =
    Number.parseFloat(getComputedStyle(flight).getPropertyValue('--motion-tab-minimize')) || 440;
  const way = [
    { translate: '0 0', scale: 1, opacity: 1 },
    { translate: `${across * 0.6}px ${down * 0.25}px`, scale: 0.8, opacity: 0.85 },
    { translate: `${across}px ${down}px`, scale: to.width / from.width, opacity: 0.2 },
  ];
  // A cancelled animation rejects its finished promise. That is caught, so the copy is still
  // removed from the page.
  await flight
    .animate(way, { duration, easing: 'cubic-bezier(.4, 0, .2, 1)' })
    .finished.catch(() => undefined);
  flight.remove();
  target.animate({ opacity: [0.4, 1] }, 240);
}
