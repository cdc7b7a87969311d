// Notifications and location in regular tabs: the two permissions that are kept by origin alone.
import type { PermissionChange } from '#shared/permissions/contract.ts';
import { type Decision, isDecision, isSavedDecision } from '#shared/permissions/decisions.ts';
import { isSecureWebOrigin } from '#shared/web/web-url.ts';
import type { Tab } from '../tabs/contract.ts';
import type { DecisionStore } from './decision-store.ts';
import {
  createSharedAnswers,
  createVisitMemory,
  type GetContext,
  isSamePlace,
  watchDocument,
} from './page-context.ts';
import type { Prompt } from './prompts.ts';

interface OriginParts {
  readonly getStore: () => DecisionStore | undefined;
  readonly getContext: GetContext;
  readonly prompt: Prompt;
  /** With a tab, the change is that page's alone. */
  readonly onChange: (origin: string, decision: Decision, tab?: Tab) => void;
}

export type NotificationPermissions = ReturnType<typeof createNotificationPermissions>;
export type LocationPermissions = ReturnType<typeof createLocationPermissions>;

export function createNotificationPermissions(parts: OriginParts) {
  const { stored, set, remember, watchRequest } = createOriginDecisions(parts);
  const shareAnswer = createSharedAnswers<Decision>();

  const state = (tab: Tab, origin: string): Decision => (isUsable(tab, origin) ? stored(origin) : 'denied');

  async function request(tab: Tab, origin: string): Promise<Decision> {
    const context = parts.getContext(tab);
    const known = context ? state(tab, origin) : 'denied';
    if (known !== 'default' || !context?.active) return known;
    return shareAnswer([context.profile, origin, tab.view.id], async () => {
      using asking = watchRequest(tab, origin, true);
      const answer = await parts.prompt(tab, { origin, permission: 'notifications', isMainFrame: true });
      if (!asking.isCurrent() || !isSavedDecision(answer)) return 'default';
      remember(origin, answer);
      return answer;
    });
  }

  return Object.freeze({ state, set, request });
}

export function createLocationPermissions(
  parts: OriginParts & { readonly requestSystem: (tab: Tab) => Promise<boolean> },
) {
  const { stored, set, remember, watchRequest, watchDecision } = createOriginDecisions(parts);
  /** By origin: whether the grant still holds. */
  const visitGrants = createVisitMemory<() => boolean>();
  const shareAnswer = createSharedAnswers<boolean>();

  function state(tab: Tab, origin: string): Decision {
    const top = parts.getContext(tab)?.top ?? '';
    // A site's block holds for whatever it embeds.
    if (!isUsable(tab, origin) || !isSecureWebOrigin(top) || stored(top) === 'denied') return 'denied';
    const decision = stored(origin);
    return decision === 'default' && visitGrants(tab).get(origin)?.() ? 'granted' : decision;
  }

  async function request(tab: Tab, origin: string, isMainFrame: boolean): Promise<boolean> {
    const known = state(tab, origin);
    using asking = watchRequest(tab, origin, isMainFrame);
    if (known === 'denied' || !asking.isCurrent()) return false;

    async function askPerson(): Promise<boolean> {
      const answer = await parts.prompt(tab, { origin, permission: 'geolocation', isMainFrame });
      if (!asking.isCurrent() || answer === 'default') return false;
      if (answer === 'once') {
        visitGrants(tab).set(origin, watchDecision(origin));
        parts.onChange(origin, 'granted', tab);
      } else remember(origin, answer);
      return answer !== 'denied';
    }

    if (known === 'default' && !(await shareAnswer([origin, tab.view.id], askPerson))) return false;
    // The person may block the site while the system's own question is open.
    return (await parts.requestSystem(tab)) && asking.isCurrent() && state(tab, origin) !== 'denied';
  }

  return Object.freeze({ state, set, request });
}

const isUsable = (tab: Tab, origin: string) => !tab.incognito && isSecureWebOrigin(origin);

function createOriginDecisions({ getStore, getContext, onChange }: OriginParts) {
  const revisions = new Map<string, number>();

  const stored = (origin: string): Decision => getStore()?.get(origin) ?? 'default';

  function remember(origin: string, decision: Decision): void {
    if (decision === 'default') getStore()?.delete(origin);
    else getStore()?.set(origin, decision);
    onChange(origin, decision);
  }

  function set(tab: Tab, origin: string, decision: string): PermissionChange {
    if (!isUsable(tab, origin) || !isDecision(decision)) return { ok: false };
    revisions.set(origin, (revisions.get(origin) ?? 0) + 1);
    remember(origin, decision);
    return { ok: true, permission: decision };
  }

  /** Whether neither the profile nor the origin's setting has changed since. */
  function watchDecision(origin: string): () => boolean {
    const [store, revision] = [getStore(), revisions.get(origin)];
    return () => store === getStore() && revision === revisions.get(origin);
  }

  function watchRequest(tab: Tab, origin: string, isMainFrame: boolean) {
    const before = getContext(tab);
    const isUnchanged = watchDecision(origin);
    const document = watchDocument(tab, isMainFrame);
    function isCurrent(): boolean {
      const now = getContext(tab);
      return !!before && isSamePlace(before, now) && now.active && isUnchanged() && !document.signal.aborted;
    }
    return { ...document, isCurrent };
  }

  return { stored, set, remember, watchDecision, watchRequest };
}
