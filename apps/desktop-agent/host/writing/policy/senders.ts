// Who a sender is, from the host's own records of tabs and windows.
import type { WritingFieldMetadata } from '#shared/writing/editor.ts';
import type { Frame, PageView } from '#shell/types/index.ts';
import type { Tab, Tabs } from '../../tabs/contract.ts';
import type { WritingSender, WritingSenderContext } from '../contract.ts';
import { classifyField } from './field-eligibility.ts';
import type { WritingSettings } from './writing-settings.ts';

/** Whether somebody signs in on this document; of the main frame when none is named. */
export type ProtectsDocument = (view: PageView, url: string, frame?: Frame) => boolean;

/**
 * The address that a frame counts as. Editors write into blank ones, which belong to the page around them:
 * their script runs in no others.
 */
export function addressOf({ url, parent }: Frame): string {
  const isBlank = url === '' || /^about:(blank|srcdoc)\b/.test(url);
  return isBlank && parent ? addressOf(parent) : url;
}

export function createWritingSenderContext(parts: {
  readonly tabOf: Tabs['forView'];
  readonly profileId: () => string | null;
  /** A workspace window's own page that shows the UI now. */
  readonly isShellPage: (view: PageView) => boolean;
  readonly protectsDocument: ProtectsDocument;
}): WritingSenderContext {
  const { tabOf, isShellPage, protectsDocument } = parts;
  return ({ view, frame, composer }) => {
    const profileId = parts.profileId();
    if (!profileId || view.state.closed) return undefined;
    if (composer) {
      if (!isShellPage(view)) return undefined;
      const { url: topUrl } = view.state;
      return { profileId, incognito: composer.private, topUrl, protectedDocument: false, firstParty: true };
    }
    const tab = tabOf(view);
    if (!tab?.userVisible || tab.internalDocument) return undefined;
    const { incognito, currentUrl: topUrl } = tab;
    const protectedDocument =
      protectsDocument(view, topUrl) || protectsDocument(view, addressOf(frame), frame);
    return { profileId, incognito, topUrl, protectedDocument };
  };
}

/**
 * Notices when AI Write could help, so that the UI may introduce it once, also to people who have it switched off.
 * That permits nothing, and tells only which tab it was.
 */
export function createWritingSelectionEducation(parts: {
  readonly context: WritingSenderContext;
  readonly settings: Pick<WritingSettings, 'siteAllowed'>;
  readonly tabs: Pick<Tabs, 'selectedIn'>;
  readonly publish: (tab: Tab) => void;
}): (sender: WritingSender, field: WritingFieldMetadata) => void {
  const { context, settings, tabs, publish } = parts;
  return (sender, field) => {
    const facts = context(sender);
    if (!facts || facts.incognito || facts.protectedDocument || !classifyField(field).eligible) return;
    if (![facts.topUrl, addressOf(sender.frame)].every(settings.siteAllowed)) return;
    const tab = tabs.selectedIn(sender.view.window);
    if (tab?.view === sender.view) publish(tab);
  };
}
