import { codedError, errorCode } from '#shared/coded-error.ts';
import { flag, oneOf, optional, record, text } from '#shared/shapes.ts';
import {
  WRITING_LANGUAGE_VARIANTS,
  WRITING_SITE_SCOPES,
  type WritingSettingsPatch,
  type WritingSettingsView,
  type WritingSiteChange,
} from '#shared/writing/contract.ts';
import type { WritingSettings } from './writing-settings.ts';

const isPatch = record({
  enabled: optional(flag),
  aiWriteEnabled: optional(flag),
  checkInPrivateBrowsing: optional(flag),
  languageVariant: optional(oneOf(...WRITING_LANGUAGE_VARIANTS)),
  siteScope: optional(oneOf(...WRITING_SITE_SCOPES)),
});

const isSiteChange = record({ list: oneOf('excluded', 'selected'), site: text(), present: flag });

const REFUSED_SITES = Object.freeze({
  invalid_site: 'Enter a website such as news.example.com.',
  too_many_sites: 'This list is full. Remove a website before you add another.',
});

/** The settings as the settings page reads and changes them. Every refusal is an error with words for the person. */
export function createWritingControls(getSettings: () => WritingSettings) {
  function view(): WritingSettingsView {
    const { enabled, aiWriteEnabled, languageVariant, checkInPrivateBrowsing, sites } = getSettings().get();
    return Object.freeze({
      enabled,
      aiWriteEnabled,
      languageVariant,
      checkInPrivateBrowsing,
      siteScope: sites.scope,
      excludedSites: [...sites.excluded],
      selectedSites: [...sites.selected],
      sensitiveFieldProtection: 'always_on',
    });
  }

  function save<Result>(change: () => Result): Result {
    try {
      return change();
    } catch (cause) {
      throw codedError(errorCode(cause), 'Could not save writing preferences.', { cause });
    }
  }

  return Object.freeze({
    get: view,
    update(patch: WritingSettingsPatch): WritingSettingsView {
      const values = isPatch(patch) ? Object.values(patch) : [];
      if (values.length === 0 || values.some((value) => value === undefined))
        throw new Error('Invalid writing preferences.');
      // The agent has one feature, so its main switch rules that one, too.
      const { enabled } = patch;
      const whole = enabled === undefined ? patch : { ...patch, aiWriteEnabled: enabled };
      save(() => getSettings().update(whole));
      return view();
    },
    setSite(change: WritingSiteChange): WritingSettingsView {
      if (!isSiteChange(change)) throw new Error('Invalid website rule.');
      const changed = save(() => getSettings().setSite(change));
      if (!changed.ok) throw codedError(changed.error, REFUSED_SITES[changed.error]);
      return view();
    },
  });
}
