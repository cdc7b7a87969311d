// What the user does with Spaces: switching, making, renaming and deleting them. Each window has its own active one.
import { errorMessage } from '#shared/coded-error.ts';
import { createEpoch } from '#shared/epoch.ts';
import {
  GENERAL_SPACE_KEY,
  isGeneralSpace,
  nativeSpaceId,
  type Space,
  spaceColor,
  spaceInitial,
} from '#shared/home/contract.ts';
import { createSequence } from '#shared/sequence.ts';
import { spaceOfPage } from '#shared/tabs/pages.ts';
import type { SpaceOperations } from '../../contracts/home/operations.ts';
import type { SpaceDeparture } from '../../contracts/home/spaces.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';
import { createSpaceTabs } from './space-tabs.ts';
import { takeTyping } from './typed-ahead.ts';

const NEW_SPACE_COLORS = ['indigo', 'green', 'orange', 'rose'];
const NOT_SWITCHED = 'Could not switch to that Space.';
const SPACE_FORM = {
  inputLabel: 'Space name',
  inputRequired: true,
  colorLabel: 'Space color',
  colorCodeVisible: false,
  compactForm: true,
} as const;

const notify = (text: string) => feature('toast').show(text);
const tell = (fallback: string) => (failure: unknown) => notify(errorMessage(failure) || fallback);

export function createSpaces(page: PageParts): SpaceOperations {
  const { workspace, browser } = page.stores;
  const [list, spaces] = [feature('spaceList'), feature('spaces')];
  const tabs = createSpaceTabs(page);
  /**
   * Tells the latest choice of a Space. Every switch and every new Space is one. The last one decides where
   * the user ends up.
   */
  const choices = createEpoch();
  const switches = createEpoch();
  const postInTurn = createSequence();
  let pendingPosts = 0;
  let hasLoaded = false;
  let loading: Promise<unknown> = Promise.resolve();

  const activeId = () => workspace.snapshot().activeSpaceId;
  const find = (spaceId: string) => list.available().find(({ id }) => id === spaceId);

  /** Saves which Space is active. The posts take turns, so that the runtime ends on the last choice. */
  function persistActiveSpace(spaceId: string | null): Promise<unknown> {
    pendingPosts += 1;
    return postInTurn(() =>
      window.OrvanApi.json('/api/spaces/active', { method: 'POST', body: { spaceId } }),
    ).finally(() => void pendingPosts--);
  }

  async function enter(spaceId: string | null) {
    workspace.activateSpace(spaceId);
    const answer = await window.orvanBrowser?.setActiveSpace?.(spaceId).catch(() => null);
    return answer?.pageId ?? null;
  }

  /**
   * Loads the Spaces. Without a tab on screen a window begins in the Space that it was left in, a new one in that used
   * last. From then on only its own user moves it.
   */
  async function loadSpaces(): Promise<void> {
    const { activeSpaceId: lastUsedId } = await list.load();
    const left = hasLoaded ? null : await window.orvanBrowser?.listPages?.().catch(() => null);
    if (!hasLoaded) {
      const { activeSpaceId = lastUsedId } = left ?? {};
      hasLoaded = true;
      workspace.activateSpace(activeSpaceId);
      void enter(activeSpaceId);
    }
    // Such are left when a window was not there to hear of a deletion, and when a closed tab comes back.
    const lost = new Set([activeId(), ...tabs.spaceIds()]);
    for (const spaceId of lost) {
      const isKnown = list.snapshot().spaces.some(({ id }) => id === spaceId);
      if (spaceId && !isKnown) await leave({ spaceId, destinationId: null });
    }
  }

  async function beginIn(spaceId: string | null): Promise<void> {
    hasLoaded = true;
    await enter(spaceId);
  }

  function load(): Promise<void> {
    const loaded = loadSpaces();
    loading = loaded.catch(() => undefined);
    return loaded;
  }

  async function leave({ spaceId, destinationId }: SpaceDeparture): Promise<void> {
    for (const tabId of tabs.idsIn(spaceId)) await tabs.move(tabId, destinationId);
    if (activeId() === spaceId) {
      switches.begin();
      persistActiveSpace(destinationId).catch(() => undefined);
      await enter(destinationId);
    }
    await page.browser.refreshOpenBrowserPages();
  }

  async function activate(spaceId: string, wantedTabId = ''): Promise<void> {
    choices.begin();
    const target = spaceId === GENERAL_SPACE_KEY ? null : spaceId;
    const shownTabId = tabs.rememberShown();
    const isThere = target === activeId() && pendingPosts === 0;
    if (isThere && shownTabId && !wantedTabId && browser.isBrowserPanelVisible())
      return void (await page.browser.openExistingBrowserPage(shownTabId));

    const isCurrent = switches.begin();
    const rememberedId = wantedTabId || workspace.rememberedTab(spaceId);
    try {
      await persistActiveSpace(target);
    } catch (failure) {
      if (isCurrent()) tell(NOT_SWITCHED)(failure);
      return void load().catch(() => undefined);
    }
    if (!isCurrent()) return;
    if (list.snapshot().arrivingSpaceId !== spaceId) list.patch({ arrivingSpaceId: null });
    const lastPageId = await enter(target);
    if (!isCurrent()) return;
    const tabId = tabs.firstIn(target, [rememberedId, lastPageId]);
    await (tabId ? page.browser.openExistingBrowserPage(tabId) : page.navigation.handleHomeNavigation());
  }

  async function createNew(): Promise<void> {
    const offered = spaceColor(
      NEW_SPACE_COLORS[(list.available().length - 1) % NEW_SPACE_COLORS.length] ?? '',
    );
    const answer = await page.dialogs.openOrvanDialog({
      ...SPACE_FORM,
      title: 'Create a Space',
      detail: 'Keep related tabs and Apps together. Your browser sign-ins stay available.',
      inputPlaceholder: 'Client launch, course, trip…',
      colorValue: offered,
      confirmLabel: 'Create',
    });
    const [name, color] = [answer.value.trim(), answer.color || offered];
    if (!answer.confirmed || !name) return;

    const handOnTyping = takeTyping();
    const isLastChoice = choices.begin();
    const flight = spaces.launchArrival({ from: answer.originRect, color, initial: spaceInitial(name) });
    let spaceId = '';
    try {
      spaceId = (await window.OrvanApi.json('/api/spaces', { method: 'POST', body: { name, color } })).space
        .id;
      spaces.tellOtherWindows();
      if (isLastChoice()) list.patch({ landingSpaceId: spaceId });
      await list.load();
      if (isLastChoice()) await flight?.land(spaceId);
      if (isLastChoice()) await activate(spaceId);
      if (activeId() === spaceId) list.patch({ arrivingSpaceId: spaceId });
    } catch (failure) {
      tell('Could not create the Space.')(failure);
    } finally {
      handOnTyping();
      flight?.cancel();
      if (list.snapshot().landingSpaceId === spaceId) list.patch({ landingSpaceId: null });
    }
    // Under Work the runtime has made it the active one by itself. A switch that is on its way corrects that too.
    if (spaceId && activeId() !== spaceId && pendingPosts === 0)
      await persistActiveSpace(activeId()).catch(() => undefined);
  }

  async function manage(spaceId: string): Promise<void> {
    const space = find(spaceId);
    if (!space) return;
    const answer = await page.dialogs.openOrvanDialog({
      ...SPACE_FORM,
      title: `Manage ${space.name}`,
      detail: isGeneralSpace(space)
        ? 'Rename this Space or choose its color. Work remains your default Space.'
        : 'Rename this Space, choose its color, or delete it.',
      inputValue: space.name,
      colorValue: spaceColor(space.color),
      confirmLabel: 'Save',
      dangerAction: isGeneralSpace(space)
        ? null
        : spaces.spaceDeleteConfirmation(space, tabs.idsIn(spaceId).length),
    });
    if (answer.dangerConfirmed && !isGeneralSpace(space)) {
      // Without apps there is nothing to choose, and its folders go with it.
      const mode = answer.dangerChoice === 'move' ? 'move' : 'delete';
      const destinationId = answer.dangerSelect || GENERAL_SPACE_KEY;
      notify(await spaces.deleteSpaceWithContents(space, { mode, destinationId }, { ...tabs, leave }));
      await page.browser.refreshOpenBrowserPages();
      await page.tabStrip.pushTabOrder();
    } else if (answer.confirmed) {
      const looks = { name: answer.value.trim() || space.name, color: answer.color || space.color };
      await update(space, looks).catch(tell('Could not save the changes to this Space.'));
    }
  }

  async function update(space: Space, body: Pick<Space, 'name' | 'color'>): Promise<void> {
    if (body.name === space.name && body.color === space.color) return;
    await window.OrvanApi.json(`/api/spaces/${encodeURIComponent(space.id)}`, { method: 'PATCH', body });
    spaces.tellOtherWindows();
    await load();
  }

  async function chooseApps(spaceId: string, folderId?: string, folderName?: string): Promise<void> {
    const space = find(spaceId);
    if (!space) return;
    if (list.active() !== space) await activate(spaceId);
    await page.browser.openNewBrowserTab({
      taskContext: false,
      spaceId: nativeSpaceId(space),
      appSaveIntent: { spaceId, spaceName: space.name, folderId },
    });
    feature('toast').show(
      folderName
        ? `Enter a URL. The app will be added to “${folderName}” in ${space.name}.`
        : `Enter a URL. The App will be added to ${space.name}.`,
    );
  }

  /** Moves the dragged tab into a Space, and the user with it. */
  async function dropTab(spaceId: string): Promise<void> {
    const [tab, space] = [tabs.dragged(), find(spaceId)];
    const isGivenUp = (await page.tabStrip.clearBrowserTabDrag()) === 'none';
    if (isGivenUp || !tab?.canMove || !space || !(await tabs.move(tab.id, nativeSpaceId(space)))) return;
    await page.browser.refreshOpenBrowserPages();
    await activate(spaceId, tab.id);
    // Where it stands now, it stands after the next start, too.
    await page.tabStrip.pushTabOrder();
  }

  return Object.freeze<SpaceOperations>({
    load,
    beginIn,
    whenLoaded: () => loading,
    leave,
    activate,
    createNew,
    manage,
    chooseApps,
    draggedTab: tabs.dragged,
    dropTab,
  });
}

/** Has the tab strip, the tab list and the other windows follow the Spaces. */
export function startSpaces(page: PageParts): void {
  const { lifetime, stores } = page;
  const list = feature('spaceList');
  const reload = () => Promise.allSettled([page.spaces.load(), feature('savedApps').refreshSavedApps()]);
  let asked = '';
  let named = '';

  function nameNewTab(): void {
    const name = list.active()?.name;
    if (!name || name === named) return;
    named = name;
    const label = `New tab in ${name}`;
    window.OrvanRenderer.surfaceState('browserChrome').patch('browser-tab-new', {
      'aria-label': label,
      title: label,
    });
  }

  page.chromeSources.provide({
    getSpaces: () => list.available().map((space) => ({ id: nativeSpaceId(space), name: space.name })),
    activateSpace: (spaceId) =>
      page.spaces.activate(list.available().find(({ id }) => id === spaceId)?.id ?? GENERAL_SPACE_KEY),
  });
  const isForTabs = document.documentElement.dataset.orvantaTabWindow !== undefined;
  const stop = page.browserEvents.on('pagesListed', (pages) => {
    if (pages.length === 0) return;
    stop();
    const shown = pages.find(({ active, incognito }) => active && !incognito) ?? (isForTabs && pages[0]);
    if (shown && !shown.incognito) void page.spaces.beginIn(spaceOfPage(shown));
  });
  lifetime.add(stop);
  const endings = [
    stores.workspace.subscribe(nameNewTab),
    list.subscribe(nameNewTab),
    list.subscribe(() => page.tabStrip.renderOpenBrowserPages()),
    page.browserEvents.on('pagesListed', (pages) => {
      const { spaces } = list.snapshot();
      const stray = pages.find(({ spaceId }) => spaceId && !spaces.some(({ id }) => id === spaceId));
      if (!stray || stray.id === asked) return;
      asked = stray.id;
      void reload();
    }),
    feature('spaces').onChangeElsewhere(async (departure) => {
      if (departure) await page.spaces.leave(departure);
      await reload();
    }),
  ];
  for (const end of endings) lifetime.add(end);
}
