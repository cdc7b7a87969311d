// Save to Space: the site on screen, or the account that is signed in there, becomes an app of a Space.
import {
  isGeneralSpace,
  type SavedAccount,
  type SavedApp,
  type Space,
  savedAppAccountForUrl,
  savedAppProfileLabelForPage,
  savedAppRowId,
  savedAppServiceKeyForUrl,
  sidebarUtilityOwnsUrl,
  spaceShowsSavedApp,
} from '#shared/home/contract.ts';
import { isWebUrl } from '#shared/tabs/addresses.ts';
import type { CurrentPage, SavedAppSaveFlow } from '../../../contracts/home/spaces.ts';
import type { SaveAppPage } from '../../../contracts/tabs/chrome/toolbar.ts';
import { feature } from '../../core/registry.ts';
import { askPerson } from '../../settings/contract.ts';
import { moveAppToFolder } from '../apps/folders.ts';
import { createSavedApp, leaveAppAt, savedPlaceOf } from '../apps/library.ts';
import { hideSavedAppInWork, showSavedAppInWork } from '../apps/removal.ts';
import { announce } from '../notices.ts';
import { tellOtherWindows } from '../other-windows.ts';
import { spaceList } from '../sidebar/space-list.ts';
import { resourceFor } from './placing.ts';

const SAVED_IN_WORK = new Map([
  ['gmail', 'Gmail account added to Apps.'],
  ['slack', 'Slack workspace added to Apps.'],
]);
const NOT_UNDONE =
  'The App was saved, but its Space assignment could not be undone after Work refused to hide it. Review its Spaces and try again.';

interface SavedPlace {
  readonly app: SavedApp;
  readonly account: SavedAccount | null;
}

/**
 * Whether a Space can take a page. None takes a site of this computer or of the local network, whose name has no dot.
 */
const canSave = ({ url, incognito }: CurrentPage) =>
  !incognito && isWebUrl(url) && URL.parse(url)?.hostname.includes('.') === true;
const isEligible = (page: CurrentPage) => canSave(page) && !sidebarUtilityOwnsUrl(page.url);
const shows = (space: Space, { app, account }: SavedPlace) => spaceShowsSavedApp(space, app, account);

/** Where the page is saved already. Null for a new site, and for a new account of a saved one. */
function savedAlready(page: CurrentPage): SavedPlace | null {
  const { app, account } = savedPlaceOf(page);
  return app && (account || !app.supportsAccounts) ? { app, account } : null;
}

export function createSavedAppSaveFlow(currentPage: () => CurrentPage): SavedAppSaveFlow {
  /** The apps and accounts that were saved for another Space, and that Work has not hidden yet. */
  const toHideInWork = new Set<string>();

  function describePage(page = currentPage()): SaveAppPage {
    const { app, account } = savedPlaceOf(page);
    const [saved, space] = [savedAlready(page), spaceList.active()];
    return {
      canSave: canSave(page) && space !== null,
      utilityOwned: sidebarUtilityOwnsUrl(page.url),
      savedApp: app,
      savedAccount: account,
      accountAware: app?.supportsAccounts === true,
      needsSpaceAssignment: saved !== null && space !== null && !shows(space, saved),
      destinationName: space?.name,
      serviceKey: savedAppServiceKeyForUrl(page.url),
    };
  }

  async function chooseSpaceForCurrentPageSave(): Promise<void> {
    const page = currentPage();
    if (!isEligible(page)) return;
    const saved = savedAlready(page);
    const candidates = spaceList
      .available()
      .filter((space) => isGeneralSpace(space) || !saved || !shows(space, saved));
    const spaceId =
      candidates.find((space) => space === spaceList.active())?.id ?? (await askSpace(candidates));
    const now = currentPage();
    if (spaceId && now.id === page.id && now.url === page.url) await saveCurrentPageToApps({ spaceId });
  }

  const saveCurrentPageToApps: SavedAppSaveFlow['saveCurrentPageToApps'] = async (
    { spaceId, folderId },
    page = currentPage(),
  ) => {
    const space = spaceList.available().find(({ id }) => id === spaceId);
    if (!space || !isEligible(page)) return;
    const known = savedAlready(page);
    const wasThere = known !== null && shows(space, known);
    const saved = known ?? (await createFrom(page));
    const { app, account } = saved;
    // An app has one row in each Space, and is saved here for the page on screen.
    if (known && !wasThere && !account) await leaveAppAt(app, page.url);
    try {
      if (isGeneralSpace(space)) await showSavedAppInWork(app, account ? [account] : []);
      else await addToSpace(space, saved, { isNew: !known });
    } finally {
      await spaceList.load().catch(() => null);
      tellOtherWindows();
    }
    // A folder that refuses says why by itself.
    const isFiled = !folderId || (await moveAppToFolder(space.id, savedAppRowId(app, account), folderId));
    const [title, { name }] = [app.title || 'App', space];
    // Nothing else on the screen would tell that it is done.
    if (wasThere && isFiled) feature('toast').show(`${title} is already in ${name}.`);
    else if (wasThere) announce(`${title} is already in ${name}, but not in the folder.`);
    else if (!isFiled) announce(`${title} was added to ${name}, but not to the folder.`);
    else if (known || !isGeneralSpace(space)) announce(`${title} added to ${name}.`);
    else announce(SAVED_IN_WORK.get(app.serviceKey) ?? 'Saved to Apps.');
  };

  /**
   * Adds an app to a Space. What is first saved into one lives only there; what was saved before keeps its
   * other places.
   */
  async function addToSpace(space: Space, saved: SavedPlace, { isNew }: { isNew: boolean }): Promise<void> {
    const { app, account } = saved;
    const key = account?.id ?? app.id;
    if (isNew) toHideInWork.add(key);
    const added = shows(space, saved)
      ? null
      : await spaceList.addResource(space.id, resourceFor(app, account));
    if (!toHideInWork.has(key)) return;
    try {
      await hideSavedAppInWork(app, account);
      toHideInWork.delete(key);
    } catch (failure) {
      const isUndone = !added || (await spaceList.removeResources(space.id, [added.id]).catch(() => false));
      throw isUndone ? failure : new Error(NOT_UNDONE);
    }
  }

  return Object.freeze({ describePage, chooseSpaceForCurrentPageSave, saveCurrentPageToApps });
}

async function createFrom({ url, title, faviconUrl }: CurrentPage): Promise<SavedPlace> {
  const accountLabel = savedAppProfileLabelForPage(url, title);
  const app = await createSavedApp({ url, title, faviconUrl, accountLabel });
  return { app, account: savedAppAccountForUrl(app, url) };
}

async function askSpace(candidates: readonly Space[]): Promise<string | undefined> {
  if (candidates.length === 0) return undefined;
  const answer = await askPerson({
    title: 'Save to Space',
    detail: 'Choose where this site or signed-in account should appear in Apps.',
    choicesLabel: 'Spaces',
    choices: candidates.map(({ id, name }) => ({ value: id, label: name })),
    selectedChoices: [candidates[0]?.id],
    singleChoice: true,
    choicesRequired: true,
    confirmLabel: 'Save',
  });
  return answer?.choices?.[0];
}
