// How the application's own pages are loaded into tabs.
import { setTimeout as sleep } from 'node:timers/promises';

import { BRAND_NAME } from '#shared/brand-config.ts';
import {
  agentBuilderDocument,
  type InternalAddress,
  internalDocumentQuery,
  isPreferencesRoute,
  isPreferencesSection,
  parseInternalTabUrl,
  preferencesDestination,
  preferencesDocument,
} from '#shared/tabs/internal-documents.ts';
import type { PageScript, PageView, ViewOptions } from '#shell/types/index.ts';
import { frontendSurfaceUrl, isFrontendAddress } from '../../bridge/frontend-origin.ts';
import { PASSWORD_MANAGER_PATH, PASSWORD_MANAGER_VIEW } from '../../passwords/contract.ts';
import { UI_PARTITION } from '../../windows/contract.ts';
import { isSafeToShow } from './safe-to-show.in-page.ts';

const PRESENTATION_LIMIT_MS = 10_000;
const POLL_MS = 40;
const MISSING = `This page is missing. If ${BRAND_NAME} was updated or removed, close it and start it again.`;

/** One of the application's own pages in a tab. */
export interface InternalDocument extends InternalAddress {
  /** What its view really loads. */
  readonly loadUrl: string;
}

/** What tabs need to know of the application's own pages. */
export interface InternalDocuments {
  /** Undefined when the address names none. Fails for one that this edition leaves out. */
  resolve(url: string): InternalDocument | undefined;
  /** Whether this is what the view of an internal document loads. */
  isInternalTabDocumentUrl(url: string): boolean;
  /** Which of them a view has loaded from this address. */
  loadedFrom(url: string): InternalDocument | undefined;
  /** How the view of such a document differs from a website's. */
  viewOptions(document: InternalDocument): Omit<ViewOptions, 'window' | 'bounds' | 'visible'>;
  /** False when the page has not become safe to show in time. Fails when its navigation does. */
  waitForInternalDocumentPresentation(
    view: PageView,
    document: InternalDocument,
    navigation: Promise<unknown>,
  ): Promise<boolean>;
}

export function createInternalDocuments(parts: {
  readonly frontendUrl: () => string;
  readonly bridgeScript: () => PageScript;
  readonly hasPasswordManager: () => boolean;
  /** What a tab shows until the document has painted. */
  readonly background: () => string;
}): InternalDocuments {
  function resolve(url: string): InternalDocument | undefined {
    const address = parseInternalTabUrl(url);
    if (!address) return undefined;
    if (address.kind === 'passwords') {
      if (!parts.hasPasswordManager()) throw new Error('Password Manager is unavailable in this edition.');
      return { ...address, loadUrl: frontendSurfaceUrl(parts.frontendUrl(), PASSWORD_MANAGER_PATH) };
    }
    return { ...address, loadUrl: frontendSurfaceUrl(parts.frontendUrl()) + internalDocumentQuery(address) };
  }

  function isInternalTabDocumentUrl(url: string): boolean {
    if (!isFrontendAddress(url, parts.frontendUrl())) return false;
    const query = new URL(url).searchParams;
    const kind = query.get('orvanta-document');
    if (kind === 'agent-builder') return Boolean(query.get('draft'));
    return (
      kind === 'preferences' &&
      isPreferencesRoute(query.get('route') || 'preferences') &&
      isPreferencesSection(query.get('section') || 'preferences')
    );
  }

  function loadedFrom(loadUrl: string): InternalDocument | undefined {
    if (!isInternalTabDocumentUrl(loadUrl)) return undefined;
    const query = new URL(loadUrl).searchParams;
    const draftId = query.get('draft');
    const address = draftId
      ? agentBuilderDocument(draftId)
      : preferencesDocument(preferencesDestination(query.get('route'), query.get('section')));
    return { ...address, loadUrl };
  }

  return Object.freeze({
    resolve,
    isInternalTabDocumentUrl,
    loadedFrom,
    viewOptions: ({ kind }: InternalDocument) => ({
      background: parts.background(),
      ...(kind === 'passwords'
        ? PASSWORD_MANAGER_VIEW
        : { partition: UI_PARTITION, local: true, scripts: [parts.bridgeScript()] }),
    }),
    waitForInternalDocumentPresentation,
  });
}

async function waitForInternalDocumentPresentation(
  view: PageView,
  { loadUrl }: InternalDocument,
  navigation: Promise<unknown>,
): Promise<boolean> {
  const deadline = Date.now() + PRESENTATION_LIMIT_MS;
  const failures: unknown[] = [];
  navigation.catch((failure) => failures.push(failure));
  do {
    if (failures.length > 0) throw failures[0];
    if (view.state.closed) return false;
    // The read fails while one document replaces the other.
    const isReady = await view
      .evaluate(`(${isSafeToShow})(${JSON.stringify(loadUrl)})`, { timeoutMs: PRESENTATION_LIMIT_MS })
      .catch(() => false);
    if (isReady === true) return true;
    if (isReady === 'missing') throw new Error(MISSING);
    await sleep(POLL_MS);
  } while (Date.now() < deadline);
  return false;
}
