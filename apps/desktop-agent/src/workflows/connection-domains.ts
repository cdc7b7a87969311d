export interface ConnectionDomainSources {
  loadSavedApps: () => Promise<unknown[]>;
  readBrowserImportSummary: () => Promise<{ topDomains?: unknown[] } | null>;
  connectionDomainsFromContexts: (...contexts: unknown[][]) => string[];
}

/** The sites the account is at home on. What cannot be read counts as none. */
export async function accountConnectionDomains(sources: ConnectionDomainSources): Promise<string[]> {
  const [savedApps, summary] = await Promise.all([
    sources.loadSavedApps().catch(() => []),
    sources.readBrowserImportSummary().catch(() => null),
  ]);
  return sources.connectionDomainsFromContexts(savedApps, summary?.topDomains ?? []);
}
