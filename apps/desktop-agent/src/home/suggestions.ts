import { type ActionLogEntry, readRecentActionLog } from '#common/logs/profile-logs.ts';
import type { BrowserImportSummary } from '#shared/browser-import/contract.ts';
import { isOneOf, membersOf, textOf } from '#shared/checks.ts';
import { errorCode, failureFacts } from '#shared/coded-error.ts';
import type {
  ConnectedSignal,
  HomeConfiguration,
  HomeShortcut,
  HomeSuggestion,
  HomeSuggestionsResult,
} from '#shared/home/contract.ts';
import { defaultHomeCards } from '#shared/home/default-cards.ts';
import type { DesktopProductPolicy } from '#shared/policy/desktop-product-policy.ts';
import type { HomeSuggestionPolicy } from '#shared/policy/document/home.ts';
import type { SecureStorageSetupStatus } from '#shared/processes/credentials.ts';
import { isStorageRefusal } from '#shared/processes/credentials.ts';
import { normalizeSuggestionContextUrl } from '#shared/web/suggestion-context-url.ts';
import { plainHostname } from '#shared/web/web-url.ts';
import type { HostedServices } from '../hosted/access/hosted-services.ts';
import { commandForAction } from '../hosted/policy/provider-config.ts';
import { firstOfEach, now, trimmed } from './store.ts';

export interface SuggestionSources {
  readonly rootDir: string;
  readonly policy: DesktopProductPolicy | null;
  /** As the hosted configuration brought them. */
  readonly defaultActions: readonly unknown[];
  readonly readBrowserImportSummary: () => Promise<BrowserImportSummary | null>;
}

type Signals = HomeSuggestionsResult['signals'];

/** The suggestions, with how the hosted configuration stands. Only a retry may ask the user for anything. */
export async function loadHomeSuggestions({
  hostedServices,
  setup,
  retry,
  build,
}: {
  readonly hostedServices: Pick<HostedServices, 'ensureAccess' | 'requestAccess' | 'accessError'>;
  readonly setup: SecureStorageSetupStatus;
  readonly retry: boolean;
  readonly build: () => Promise<HomeSuggestionsResult>;
}): Promise<HomeSuggestionsResult> {
  const built = await build();
  const unavailable = (error: unknown, result = built) => ({
    ...result,
    configuration: unavailableConfiguration(error),
  });
  if (setup.enabled && built.configuration.state === 'ready') return built;

  if (retry) {
    try {
      await hostedServices.requestAccess();
    } catch (error) {
      return unavailable(error);
    }
    const again = await build();
    return again.configuration.state === 'ready' ? again : unavailable(hostedServices.accessError(), again);
  }
  if (setup.interrupted && !setup.enabled) return unavailable({ ...setup, code: 'SECURE_STORAGE_FAILED' });
  if (!setup.enabled) return { ...built, configuration: { state: 'deferred' } };

  const error = hostedServices.accessError();
  if (error && errorCode(error) !== 'SECURE_STORAGE_SETUP_REQUIRED') return unavailable(error);
  void hostedServices.ensureAccess();
  return built;
}

function unavailableConfiguration(error: unknown): HomeConfiguration {
  const { code, secureStorageRecoveryAction } = failureFacts(error);
  const isStorage = isStorageRefusal(code);
  return {
    state: 'unavailable',
    ...(isStorage && { reason: 'secure_storage' }),
    ...(secureStorageRecoveryAction && { secureStorageRecoveryAction }),
  };
}

/** Home's cards, and what imports, recently used services and the configuration suggest, the best first. */
export async function buildHomeSuggestions(sources: SuggestionSources): Promise<HomeSuggestionsResult> {
  const { policy } = sources;
  const cardsAlone: HomeSuggestionsResult = {
    ok: true,
    generatedAt: now(),
    configuration: { state: policy ? 'ready' : 'loading' },
    cards: policy?.homeCards ?? defaultHomeCards,
    cardsSource: policy ? 'hosted' : 'packaged',
    actions: [],
    shortcuts: [],
    signals: {},
    importSummary: null,
  };
  const rules = policy?.homeSuggestions;
  if (!rules?.activityLookbackLimit) return cardsAlone;

  const [summary, log] = await Promise.all([
    sources.readBrowserImportSummary(),
    readRecentActionLog(sources.rootDir, rules.activityLookbackLimit),
  ]);
  const signals = connectedSignals(log, commandForAction(policy, 'get_calendar_meetings'));
  const candidates = [
    ...(summary ? importSuggestions(summary, rules.chromeScoreBoost) : []),
    ...signalSuggestions(signals, rules),
    ...defaultSuggestions(sources.defaultActions),
  ];
  const commandOf = ({ command }: HomeSuggestion) => command.trim().toLowerCase();
  const actions = candidates.filter((candidate) => candidate.type !== 'shortcut' && commandOf(candidate));
  const shortcuts = candidates.filter(
    (candidate): candidate is HomeSuggestion & HomeShortcut =>
      candidate.type === 'shortcut' && !!candidate.url,
  );
  return {
    ...cardsAlone,
    actions: best(actions, commandOf, rules.actionLimit),
    shortcuts: best(shortcuts, ({ url }) => shortcutSite(url, rules), rules.shortcutLimit),
    signals,
    importSummary: summary && {
      importedAt: summary.importedAt,
      counts: summary.counts,
      patternSummary: summary.patternSummary,
    },
  };
}

/** The items without repetitions. Of those that do or read the same the first stays, whatever its score. */
function best<Item extends HomeSuggestion>(
  items: Item[],
  keyOf: (item: Item) => string,
  limit: number,
): Item[] {
  const looksOf = ({ type, title, command }: Item) => `${type}:${(title || command).toLowerCase()}`;
  return firstOfEach(firstOfEach(items, keyOf), looksOf)
    .sort((a, b) => b.score - a.score)
    .slice(0, limit);
}

function shortcutSite(url: string, { shortcutGroups = [] }: HomeSuggestionPolicy): string {
  const host = plainHostname(new URL(url));
  return shortcutGroups.find(({ domains }) => domains.includes(host))?.canonicalDomain ?? host;
}

function importSuggestions(
  { suggestions, topDomains }: BrowserImportSummary,
  boost: number,
): HomeSuggestion[] {
  return suggestions.map(({ type, label, title, command, url, domain, contextUrl, score }) => ({
    type,
    source: 'chrome_import',
    label: label || (type === 'shortcut' ? 'Shortcut' : 'Suggested'),
    title,
    detail: `Suggested from ${domain || 'your Chrome profile'}`,
    command,
    url: type === 'shortcut' ? normalizeSuggestionContextUrl(url, domain) : null,
    domain: domain || null,
    contextUrl: normalizeSuggestionContextUrl(
      contextUrl || topDomains.find((top) => top.domain === domain)?.url,
      domain,
    ),
    score: score + boost,
  }));
}

function connectedSignals(log: readonly ActionLogEntry[], calendarCommand: string): Signals {
  function lastUse(service: string): ConnectedSignal | null {
    const entry = log.findLast(({ integration, ok }) => integration === service && ok);
    return entry ? { available: true, lastCheckedAt: textOf(entry.finishedAt || entry.timestamp) } : null;
  }
  const calendar = lastUse('calendar');
  const jiraSetup: ConnectedSignal | null = log.some(({ reason }) => reason === 'jira_api_required')
    ? {
        needsSetup: true,
        navigation: { surface: 'connections' },
        reason: 'Jira API setup was requested recently.',
      }
    : null;
  return {
    calendar: calendar && { ...calendar, command: calendarCommand },
    jira: lastUse('jira') ?? jiraSetup,
    gmail: lastUse('gmail'),
  };
}

function signalSuggestions(signals: Signals, { templates }: HomeSuggestionPolicy): HomeSuggestion[] {
  return templates.flatMap(({ signal, state, ...suggestion }) =>
    signals[signal]?.[state === 'needs_setup' ? 'needsSetup' : 'available'] ? suggestion : [],
  );
}

function defaultSuggestions(actions: readonly unknown[]): HomeSuggestion[] {
  const interactions = ['composer', 'music', 'workflow', 'url_context'] as const;
  return actions
    .map(membersOf)
    .map(
      (action): HomeSuggestion => ({
        type: 'action',
        source: 'default',
        interaction: isOneOf(action.interaction, interactions) ? action.interaction : 'composer',
        effect: action.effect === 'read' ? 'read' : null,
        workflowId: trimmed(action.workflowId, 200),
        label: trimmed(action.label, 40),
        title: trimmed(action.title, 100),
        detail: trimmed(action.detail, 240),
        command: trimmed(action.command, 4000),
        defaultValue: trimmed(action.defaultValue, 1200),
        score: Math.min(Math.max(Number(action.score) || 0, 0), 1000),
      }),
    )
    .filter(({ label, title, command }) => label && title && command);
}
