// Web pages lie above this page, so a panel over a website needs a page of its own above them. That page runs nothing:
// the live panel is moved into it, goes on working in this page's scripts, and is moved back.
import {
  FLOATING_FRAME,
  FLOATING_PAGE,
  FLOATING_READY,
  parseFloatingPlacement,
} from '#shared/ask/floating-placement.ts';
import { onPageEvent } from '../../../page/utilities/page-events.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';
import { keepKeyboard } from '../../start/keep-keyboard.ts';
import { floatingPlacementFromRect, placeFloatingAsk, type Room } from './geometry.ts';
import { bindFloatingAskHandles } from './handles.ts';

const PLACEMENT_KEY = 'askFloatingPlacement';
/** How long the floating page may take to open. A host that refuses it doesn't always say so. */
const OPENING_LIMIT_MS = 15_000;
const ROOT_ATTRIBUTES = ['class', 'style', 'data-theme', 'data-ask-position'];
/** Classes of the app element with which the page doesn't fill the window. */
const CROWDED = ['is-browser-task-compact', 'is-workspace-page-open', 'is-agent-builder-page'];

/** The floating page, from the moment it is asked for. */
interface Floating {
  readonly popup: Window;
  /** Where the panel goes, once the page has its styles. */
  container?: HTMLElement;
  handles?: ReturnType<typeof bindFloatingAskHandles>;
}

/** Floats the Ask panel over the website while the layout says so. */
export function startFloatingAsk(page: PageParts): void {
  const { lifetime } = page;
  const { app } = page.stores.view;
  const host = window.orvanBrowser;
  const root = document.documentElement;
  const mount = document.querySelector('[data-island="browser-assistant-panel"]');
  if (!host?.setAskFloating || !app || !mount) return;

  let floating: Floating | null = null;
  /** The elements that are away, each with the marker of its place. */
  let moved: (readonly [element: Element, marker: Comment])[] = [];
  let placement = parseFloatingPlacement(host.getUiPreference?.(PLACEMENT_KEY) ?? '');
  let frame = 0;
  /** The panel is to have the keyboard once it is there. Else it leaves that to whoever is on the website. */
  let isAwaited = false;
  /** What the host was asked last. */
  let asked = '';

  const pixels = (token: string) => Number.parseFloat(getComputedStyle(app).getPropertyValue(token));
  const room = (): Room => ({
    area: page.browser.browserContentBounds(),
    gap: pixels('--ask-floating-gap'),
    side: root.dataset.askPosition === 'right' ? 'right' : 'left',
  });
  const bounds = () =>
    placeFloatingAsk(
      room(),
      { width: pixels('--browser-assistant-pane-width'), height: pixels('--ask-floating-max-height') },
      placement,
    );
  const closeAsk = () => page.assistant.setBrowserComposerOpen(false);

  function requestUpdate(): void {
    if (root.dataset.askLayout === 'floating' || floating) frame ||= requestAnimationFrame(update);
  }

  async function giveKeyboard(): Promise<void> {
    if (root.dataset.askLayout !== 'floating') return;
    // The next blank is not for the button that has opened the panel.
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
    // The click that asked for it would give the keyboard back to the website.
    await page.keyboard.toThisPage();
    isAwaited = true;
    requestUpdate();
  }

  const update = (): void => {
    frame = 0;
    // A page that is destroyed may not have said that it hides.
    if (floating?.popup.closed) lose(floating);
    // An agent's settings are no website: beside them the panel has its usual place.
    const isWanted =
      root.dataset.askLayout === 'floating' &&
      app.classList.contains('is-browsing') &&
      !CROWDED.some((name) => app.classList.contains(name));
    if (!isWanted || !page.askPanel.isShown()) {
      bringHome();
      if (floating) present({ visible: false });
      return;
    }
    floating ??= open();
    const { container, popup } = floating ?? {};
    if (!container || !popup) return;

    copyAttributes(root, popup.document.documentElement, ROOT_ATTRIBUTES);
    if (moved.length === 0) moveInto(container);
    const request = { visible: !page.browser.hasBrowserBlockingOverlay(), bounds: bounds() };
    present(request, isAwaited);
    isAwaited = false;
  };

  function present(
    request: Parameters<NonNullable<NonNullable<typeof host>['setAskFloating']>>[0],
    focus = false,
  ): void {
    const text = JSON.stringify(request);
    if (text === asked && !focus) return;
    asked = text;
    host
      ?.setAskFloating?.({ ...request, focus })
      .then(({ ok }) => ok && focus && page.askPanel.field?.focus({ preventScroll: true }))
      .catch(() => undefined);
  }

  const moveInto = (container: HTMLElement): void => {
    const companions = document.querySelectorAll(
      '[data-ask-floating-companion], #composer-autocomplete-root',
    );
    moved = [mount, ...companions].map(
      (element) => [element, document.createComment('floating Ask')] as const,
    );
    feature('pageCover').dismissPopovers();
    feature('browserAssistantPanel').leaveDocument();
    for (const [element, marker] of moved) {
      element.before(marker);
      container.append(element);
    }
    root.dataset.askFloatingActive = 'true';
    page.askPanel.render();
  };

  function bringHome(): void {
    if (moved.length === 0) return;
    floating?.handles?.cancel();
    feature('composerAddMenu').close();
    feature('browserAssistantPanel').leaveDocument();
    for (const [element, marker] of moved) marker.replaceWith(element);
    moved = [];
    delete root.dataset.askFloatingActive;
    page.askPanel.render();
  }

  /** Closes Ask when the floating page is gone, instead of bringing it back beside the page. */
  function lose(lost: Floating): void {
    if (floating !== lost) return;
    const wasShown = moved.length > 0;
    bringHome();
    floating = null;
    asked = '';
    lost.popup.close();
    if (wasShown) closeAsk();
    else if (!lost.container) showDocked();
  }

  function showDocked(): void {
    feature('browserAssistantPanel').showDocked();
    feature('toast').show('Could not open Ask over the website. Showing it beside the website.');
  }

  function open(): Floating | null {
    const popup = window.open(FLOATING_PAGE, FLOATING_FRAME, 'popup,width=392,height=640');
    const opened: Floating | null = popup && { popup };
    if (opened) page.schedulePageTimeout(() => opened.container || lose(opened), OPENING_LIMIT_MS);
    else showDocked();
    return opened;
  }

  async function furnish(opened: Floating): Promise<void> {
    const { popup } = opened;
    const { document: own } = popup;
    await copyStyles(own);
    // It may have been loaded again meanwhile, and will then say once more that it is ready.
    if (floating !== opened || popup.closed || popup.document !== own) return;
    const container = own.createElement('main');
    own.body.append(container);
    opened.container = container;

    popup.addEventListener('pagehide', () => lose(opened));
    own.addEventListener('pointerdown', feature('composerAddMenu').handleOutsidePointer, { capture: true });
    feature('fileDrop').takeDroppedFiles(own);
    keepKeyboard(own, lifetime);
    for (const type of ['keydown', 'mousedown'] as const)
      own.addEventListener(type, page.keyboard.noteFieldBeside);
    popup.addEventListener('keydown', ({ key, defaultPrevented, isComposing }) => {
      if (key === 'Escape' && !defaultPrevented && !isComposing) closeAsk();
    });
    const commit = () =>
      host?.setUiPreference?.(PLACEMENT_KEY, placement ? JSON.stringify(placement) : '') === true;
    opened.handles = bindFloatingAskHandles({
      popup,
      bounds,
      room,
      commit,
      change(rectangle) {
        placement = floatingPlacementFromRect(rectangle, room());
        requestUpdate();
      },
      reset() {
        placement = null;
        requestUpdate();
        commit();
      },
    });
    requestUpdate();
  }

  lifetime.listen(window, 'message', ({ source, origin, data }) => {
    const isReady = source === floating?.popup && origin === location.origin && data === FLOATING_READY;
    if (isReady && floating && !floating.container) void furnish(floating);
  });
  lifetime.listen(window, 'resize', requestUpdate);
  const stopWaiting = host.onBrowserInteraction?.(({ feature: offered }) => {
    if (!offered) isAwaited = false;
  });
  if (stopWaiting) lifetime.add(stopWaiting);
  lifetime.add(onPageEvent('ask-composer-wanted', giveKeyboard));
  const changes = new MutationObserver(requestUpdate);
  lifetime.observe(changes, app, { attributeFilter: ['class', 'style'] });
  lifetime.observe(changes, root, { attributeFilter: [...ROOT_ATTRIBUTES, 'data-ask-layout'] });
  lifetime.observe(new ResizeObserver(requestUpdate), page.stores.view.browserPanel ?? app);
  lifetime.add(feature('pageCover').subscribe(requestUpdate));
  lifetime.add(() => {
    cancelAnimationFrame(frame);
    bringHome();
    const { popup } = floating ?? {};
    floating = null;
    popup?.close();
  });
}

function copyAttributes(from: Element, to: Element, names: readonly string[]): void {
  for (const name of names) {
    const value = from.getAttribute(name) ?? '';
    if (to.getAttribute(name) !== value) to.setAttribute(name, value);
  }
}

/** Settles when each style sheet has loaded or failed. */
function copyStyles(to: Document): Promise<unknown> {
  const sheets = document.querySelectorAll<HTMLLinkElement>('link[rel="stylesheet"]');
  return Promise.all(
    [...sheets].map(
      ({ href }) =>
        new Promise((onload) => {
          to.head.append(
            Object.assign(to.createElement('link'), { rel: 'stylesheet', href, onload, onerror: onload }),
          );
        }),
    ),
  );
}
