// The person's choices for the writing assistant, in one file of each profile.
import { readFileSync } from 'node:fs';

import { atomicWriteSync } from '#common/storage/atomic-write-sync.ts';
import { setAsideSync } from '#common/storage/damage-reports.ts';
import { keepCopySync } from '#common/storage/second-copy.ts';
import { type EveryMember, isOneOf, isRecord, listOf, membersOf, type Unread } from '#shared/checks.ts';
import { errorCode } from '#shared/coded-error.ts';
import { parseJson } from '#shared/parse-json.ts';
import { findRule, normalizeHost, siteOf } from '#shared/web/site-hosts.ts';
import {
  WRITING_LANGUAGE_VARIANTS,
  WRITING_SITE_SCOPES,
  type WritingLanguageVariant,
  type WritingSettingsPatch,
  type WritingSiteChange,
  type WritingSiteScope,
} from '#shared/writing/contract.ts';
import type { Off } from '#shell/types/index.ts';

const SETTINGS_VERSION = 1;
const MAX_SITES = 500;

export interface WritingSettingsRecord {
  readonly version: typeof SETTINGS_VERSION;
  readonly enabled: boolean;
  readonly aiWriteEnabled: boolean;
  readonly languageVariant: WritingLanguageVariant;
  readonly checkInPrivateBrowsing: boolean;
  readonly sites: {
    readonly scope: WritingSiteScope;
    readonly excluded: readonly string[];
    readonly selected: readonly string[];
  };
}

export type SiteChangeResult =
  { readonly ok: true } | { readonly ok: false; readonly error: 'invalid_site' | 'too_many_sites' };

export interface WritingSettings {
  get(): WritingSettingsRecord;
  /** Grows with every change, so that whatever was decided before one can be told. */
  revision(): number;
  /**
   * Changes the settings. A change is on the disk before it counts. Fails, changing nothing, when it cannot be saved.
   */
  update(patch: WritingSettingsPatch): void;
  setSite(change: WritingSiteChange): SiteChangeResult;
  /** What the lists of sites say of an address, and nothing else. */
  siteAllowed(address: string): boolean;
  subscribe(listener: () => void): Off;
}

/** Any value as settings: what doesn't fit counts as never set, and everything is off until the person turns it on. */
export function normalizeSettings(value: unknown): WritingSettingsRecord {
  const stored = membersOf(value as Unread<WritingSettingsRecord>);
  const sites = membersOf(stored.sites);
  return {
    version: SETTINGS_VERSION,
    enabled: stored.enabled === true,
    aiWriteEnabled: stored.aiWriteEnabled === true,
    languageVariant: isOneOf(stored.languageVariant, WRITING_LANGUAGE_VARIANTS)
      ? stored.languageVariant
      : 'en-US',
    checkInPrivateBrowsing: stored.checkInPrivateBrowsing === true,
    sites: {
      scope: isOneOf(sites.scope, WRITING_SITE_SCOPES) ? sites.scope : 'all',
      excluded: hostList(sites.excluded),
      selected: hostList(sites.selected),
    } satisfies EveryMember<WritingSettingsRecord['sites']>,
  } satisfies EveryMember<WritingSettingsRecord>;
}

function hostList(value: unknown): readonly string[] {
  const hosts = listOf(value).map(normalizeHost).filter(Boolean);
  return [...new Set(hosts)].slice(0, MAX_SITES);
}

export function createWritingSettings(file: Pick<SettingsFile, 'load' | 'save'>): WritingSettings {
  let current = normalizeSettings(file.load());
  let revision = 0;
  const listeners = new Set<() => void>();

  function commit(next: WritingSettingsRecord): void {
    const settings = normalizeSettings(next);
    file.save(settings);
    current = settings;
    revision += 1;
    for (const listener of [...listeners]) {
      try {
        listener();
      } catch {
        // The others still have to hear of it.
      }
    }
  }

  function setSite({ list, site, present }: WritingSiteChange): SiteChangeResult {
    const host = normalizeHost(site);
    if (!host) return { ok: false, error: 'invalid_site' };
    const others = current.sites[list].filter((listed) => listed !== host);
    const isNew = others.length === current.sites[list].length;
    if (present && isNew && others.length >= MAX_SITES) return { ok: false, error: 'too_many_sites' };
    const hosts = present ? (isNew ? [...others, host] : current.sites[list]) : others;
    commit({ ...current, sites: { ...current.sites, [list]: hosts } });
    return { ok: true };
  }

  function siteAllowed(address: string): boolean {
    const site = siteOf(address);
    const { scope, excluded, selected } = current.sites;
    const isCovered = (rules: readonly string[]) => findRule(rules, site) !== '';
    return site !== '' && !isCovered(excluded) && (scope === 'all' || isCovered(selected));
  }

  return Object.freeze({
    get: () => current,
    revision: () => revision,
    update({ siteScope: scope = current.sites.scope, ...patch }) {
      commit({ ...current, ...patch, sites: { ...current.sites, scope } });
    },
    setSite,
    siteAllowed,
    subscribe(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  } satisfies WritingSettings);
}

export interface SettingsFile {
  /** Nothing when the file is missing, broken or unreadable. */
  load(): unknown;
  save(settings: WritingSettingsRecord): void;
}

/**
 * The file in the profile's folder. A broken one is set aside, and one that could not be read is never written over:
 * it may hold the sites that the person excluded.
 */
export function createSettingsFile(path: string): SettingsFile {
  let unreadable: unknown;

  function load(): unknown {
    try {
      const stored = parseJson(readFileSync(path, 'utf8'));
      if (isRecord(stored)) return stored;
      if (setAsideSync(path, 'settings')) return load();
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') unreadable = error;
    }
    return undefined;
  }

  return Object.freeze({
    load,
    save(settings) {
      if (unreadable) throw unreadable;
      atomicWriteSync(path, JSON.stringify(settings));
      keepCopySync(path);
    },
  } satisfies SettingsFile);
}
