// Decides whether a page may use a capability: by the profile's files, a private session's memory, what was allowed
// for this visit, and the registry's defaults.

import { sha256 } from '#common/sha256.ts';
import type { PermissionChange, SitePermissionEntry } from '#shared/permissions/contract.ts';
import {
  type Decision,
  isDecision,
  isSavedDecision,
  type SavedDecision,
} from '#shared/permissions/decisions.ts';
import { isSecureWebOrigin } from '#shared/web/web-url.ts';
import type { Tab } from '../tabs/contract.ts';
import type { DecisionStore } from './decision-store.ts';
import {
  createSharedAnswers,
  createVisitMemory,
  type GetContext,
  isSamePlace,
  type SitePermissionContext,
  watchDocument,
} from './page-context.ts';
import type { DisplayConsent, Prompt } from './prompts.ts';
import {
  browserPermissionDefaults,
  browserPermissionKeys,
  browserPermissionOrigin,
  type BrowserPermissionDefinition as Capability,
  type PermissionDetails,
} from './registry.ts';
import type { NativeMedia } from './system-consent.ts';

const WORKER_PERMISSIONS = ['background-sync', 'background-fetch', 'payment-handler'];
const BOTH_DEVICES = { label: 'Camera and microphone', description: 'use your camera and microphone' };

/** A document that asks. */
interface Asker extends SitePermissionContext {
  readonly tab: Tab;
  readonly origin: string;
  readonly details: PermissionDetails;
}

export type SitePermissions = ReturnType<typeof createBrowserSitePermissions>;

/**
 * What sites may do, and the questions for it. Every operation fails when a file of decisions can't be read; its
 * callers take that for a no.
 */
export function createBrowserSitePermissions(parts: {
  readonly getStore: () => DecisionStore | undefined;
  readonly getLocationStore: () => DecisionStore | undefined;
  readonly getContext: GetContext;
  readonly prompt: Prompt;
  readonly nativeMedia: NativeMedia;
  readonly changed: (tab: Tab) => void;
}) {
  const { getStore, getLocationStore, getContext, prompt, nativeMedia, changed } = parts;
  /** The decisions of private partitions. */
  const privateStores = new Map<string, DecisionStore>();
  /**
   * A number for each partition, raised by every change in the site settings, which voids grants for the
   * visit and answers on their way.
   */
  const revisions = new Map<string, number>();
  const visitGrants = createVisitMemory<number>({ anyFrame: true });
  const activity = createVisitMemory<SitePermissionContext>();
  const shareAnswer = createSharedAnswers<boolean>();

  function askerOf(tab: Tab, requested?: string, details: PermissionDetails = {}): Asker | undefined {
    const context = getContext(tab);
    if (!context) return undefined;
    const origin = requested === undefined ? context.top : browserPermissionOrigin(requested);
    return [origin, context.top].every(isSecureWebOrigin) ? { ...context, tab, origin, details } : undefined;
  }

  function privateStore({ partition }: Tab): DecisionStore {
    const store = privateStores.get(partition) ?? new Map<string, SavedDecision>();
    privateStores.set(partition, store);
    return store;
  }

  const revisionKey = (asker: Asker, id: string) =>
    JSON.stringify([asker.profile, asker.tab.incognito, keyFor(asker, id)]);
  const revisionOf = (asker: Asker, id: string) => revisions.get(revisionKey(asker, id)) ?? 0;

  function onDisk(asker: Asker, id: string): SavedDecision | undefined {
    return isOwnLocation(asker, id)
      ? getLocationStore()?.get(asker.origin)
      : getStore()?.get(keyFor(asker, id));
  }

  function saved(asker: Asker, id: string): Decision {
    const { tab } = asker;
    if (isEmbedded(asker)) {
      const site = siteOf(asker);
      if (onDisk(site, id) === 'denied') return 'denied';
      if (tab.incognito && privateStore(tab).get(keyFor(site, id)) === 'denied') return 'denied';
    }
    const forVisit =
      visitGrants(tab).get(revisionKey(asker, id)) === revisionOf(asker, id) ? 'granted' : 'default';
    if (!tab.incognito) return onDisk(asker, id) ?? getStore()?.get(fullKeyFor(asker, id)) ?? forVisit;
    // Private browsing inherits the profile's blocks, and never its grants.
    const own = privateStore(tab).get(keyFor(asker, id)) ?? privateStore(tab).get(fullKeyFor(asker, id));
    return own ?? (onDisk(asker, id) === 'denied' ? 'denied' : forVisit);
  }

  function effective(asker: Asker, { id, mode }: Capability): Decision {
    const { incognito, partition } = asker.tab;
    if (id === 'persistent-storage' && (incognito || isEmbedded(asker) || !partition.startsWith('persist:')))
      return 'denied';
    const decision = saved(asker, id);
    if (decision !== 'default') return decision;
    if (id !== 'storage-access') return mode === 'allow' ? 'granted' : 'default';
    return !incognito || !isEmbedded(asker) || saved(siteOf(asker), id) === 'granted' ? 'granted' : 'default';
  }

  function allowed(asker: Asker, capability: Capability): boolean {
    const decision = effective(asker, capability);
    return decision === 'granted' || (capability.mode === 'chooser' && decision !== 'denied');
  }

  function save(asker: Asker, id: string, decision: SavedDecision): void {
    if (asker.tab.incognito) privateStore(asker.tab).set(fullKeyFor(asker, id), decision);
    else if (isOwnLocation(asker, id)) getLocationStore()?.set(asker.origin, decision);
    else getStore()?.set(fullKeyFor(asker, id), decision);
  }

  /** Waits for something on behalf of a document. Undefined when its answer no longer counts. */
  async function whileCurrent<Answer>(
    asker: Asker,
    capabilities: readonly Capability[],
    ask: () => Promise<Answer>,
  ): Promise<Answer | undefined> {
    const noted = () =>
      capabilities.flatMap(({ id }) => [revisionOf(asker, id), revisionOf(siteOf(asker), id)]).join();
    const before = noted();
    using document = watchDocument(asker.tab, asker.details.isMainFrame);
    const answer = await ask();
    const now = getContext(asker.tab);
    return !document.signal.aborted && isSamePlace(asker, now) && now.active && noted() === before
      ? answer
      : undefined;
  }

  function askConsent(asker: Asker, first: Capability, ...others: Capability[]): Promise<boolean> {
    const { tab, origin, details } = asker;
    const needed = [first, ...others];
    const { label, description } = others.length > 0 ? BOTH_DEVICES : first;
    const { isMainFrame, filePath } = details;
    const keys = needed.map(({ id }) => [revisionKey(asker, id), fullKeyFor(asker, id)]);
    return shareAnswer([keys, tab.view.id], async () => {
      const answer = await whileCurrent(asker, needed, () =>
        prompt(tab, { origin, permission: first.id, label, description, isMainFrame, filePath }),
      );
      if (!answer || answer === 'default') return false;
      // A yes to a chooser opens it this once, and is never a yes to every device.
      if (first.mode === 'chooser' && answer !== 'denied') return true;
      for (const { id } of needed)
        if (isSavedDecision(answer)) save(asker, id, answer);
        else visitGrants(tab).set(revisionKey(asker, id), revisionOf(asker, id));
      changed(tab);
      return answer !== 'denied';
    });
  }

  /** Whether a page may use a capability, without asking anybody. Without a tab it is a worker that asks. */
  function check(
    tab: Tab | undefined,
    name: string,
    origin: string,
    details: PermissionDetails = {},
  ): boolean {
    if (!tab) {
      const own = browserPermissionOrigin(origin);
      if (!WORKER_PERMISSIONS.includes(name) || !isSecureWebOrigin(own)) return false;
      return getStore()?.get(keyFor({ origin: own, top: own }, name)) !== 'denied';
    }
    const capabilities = browserPermissionKeys(name, details);
    const asker = askerOf(tab, origin, details);
    if (!asker || capabilities.length === 0 || !capabilities.every((one) => allowed(asker, one)))
      return false;
    return name !== 'media' || nativeMedia.state(details.mediaTypes ?? []) === 'granted';
  }

  /**
   * Asks the person for a permission, unless that is decided. The engine's chooser of a device doesn't name
   * the site, so a request for one is always put to them first.
   */
  async function request(
    tab: Tab,
    name: string,
    origin: string,
    details: PermissionDetails = {},
  ): Promise<boolean> {
    const capabilities = browserPermissionKeys(name, details);
    const asker = askerOf(tab, origin, details);
    if (!asker || capabilities.length === 0 || (name === 'media' && !asker.active)) return false;
    for (const { id } of capabilities) activity(tab).set(id, asker);

    const needed = capabilities.filter((one) => effective(asker, one) !== 'granted');
    const [first, ...others] = needed;
    if (first) {
      const isRefused = needed.some(({ id, mode }) => mode === 'automatic' || saved(asker, id) === 'denied');
      if (isRefused || !asker.active || !(await askConsent(asker, first, ...others))) return false;
    }
    if (name !== 'media') return capabilities.every(({ id }) => saved(asker, id) !== 'denied');

    const bySystem = await whileCurrent(asker, capabilities, () =>
      nativeMedia.request(details.mediaTypes ?? [], tab),
    );
    changed(tab);
    return bySystem === true && capabilities.every(({ id }) => saved(asker, id) === 'granted');
  }

  /** Asks every time, and saves nothing. */
  async function requestDisplayCapture(
    tab: Tab,
    origin: string,
    isMainFrame: boolean,
    consent: DisplayConsent,
  ): Promise<boolean> {
    const asker = askerOf(tab, origin, { isMainFrame });
    if (!asker?.active) return false;
    const answer = await whileCurrent(asker, [], () =>
      prompt(tab, {
        origin: asker.origin,
        permission: 'display-capture',
        label: 'Screen sharing',
        description: 'share your screen or a window for this request',
        isMainFrame,
        consent,
      }),
    );
    return answer === 'granted';
  }

  function settings(tab: Tab): SitePermissionEntry[] {
    const site = askerOf(tab);
    if (!site) return [];
    return [...browserPermissionDefaults.values()].flatMap((capability) => {
      const { id, label, mode } = capability;
      const permission = saved(site, id);
      if (id === 'geolocation' || (permission === 'default' && !isSamePlace(site, activity(tab).get(id))))
        return [];
      const applies = effective(site, capability);
      return {
        id,
        label,
        permission,
        default: applies,
        chooser: mode === 'chooser',
        automatic: mode === 'automatic',
      };
    });
  }

  function set(tab: Tab, id: string, decision: Decision): PermissionChange {
    const site = askerOf(tab);
    const mode = browserPermissionDefaults.get(id)?.mode;
    if (!site || !mode || !isDecision(decision) || (mode === 'chooser' && decision === 'granted'))
      return { ok: false };
    activity(tab).set(id, site);
    revisions.set(revisionKey(site, id), revisionOf(site, id) + 1);
    if (decision === 'default') reset(site, id);
    else save(site, id, decision);
    changed(tab);
    return { ok: true, permission: decision, permissions: settings(tab) };
  }

  /** Forgets a capability on a site: also for what is embedded there, and for single files. */
  function reset({ tab, top }: Asker, id: string): void {
    const store = tab.incognito ? privateStore(tab) : getStore();
    const ofSite = `,${JSON.stringify(top)},${JSON.stringify(id)},`;
    for (const key of [...(store?.keys() ?? [])]) if (key.includes(ofSite)) store?.delete(key);
    for (const key of visitGrants(tab).keys())
      if (key.includes(JSON.stringify(ofSite).slice(1, -1))) visitGrants(tab).delete(key);
    if (id === 'geolocation' && !tab.incognito) getLocationStore()?.delete(top);
  }

  /** What a page is told when it looks a capability up. */
  function state(tab: Tab, id: string, origin?: string): Decision {
    const asker = askerOf(tab, origin);
    const capability = browserPermissionDefaults.get(id);
    if (!asker || !capability) return 'denied';
    const decision = effective(asker, capability);
    if (decision !== 'granted' || (id !== 'microphone' && id !== 'camera')) return decision;
    return nativeMedia.state([id === 'camera' ? 'video' : 'audio']);
  }

  const forgetPrivateSession = (partition: string) => void privateStores.delete(partition);

  return Object.freeze({ check, request, requestDisplayCapture, settings, set, state, forgetPrivateSession });
}

const isEmbedded = ({ origin, top }: Asker) => origin !== top;
const siteOf = (asker: Asker): Asker => ({ ...asker, origin: asker.top });
/** Whether it is a site's own location that is asked about, whose decision is kept in the file of locations. */
const isOwnLocation = (asker: Asker, id: string) => id === 'geolocation' && !isEmbedded(asker);

function keyFor({ origin, top }: Pick<Asker, 'origin' | 'top'>, id: string, file = ''): string {
  return JSON.stringify([origin, top, id, file]);
}

/** The key of a decision about one file or folder; the general one for anything else. */
function fullKeyFor(asker: Asker, id: string): string {
  const { filePath, isDirectory = false } = asker.details;
  const file = filePath && sha256(JSON.stringify([filePath, isDirectory]));
  return keyFor(asker, id, file);
}
