/*
 * Types what scripts find on `window`, grouped by who publishes it: the host, the scripts in the
 * head, the runtime scripts and the features. `PageGlobals` joins the groups, and the augmentation
 * at the end merges them into the DOM's `Window`, so that a read such as `window.OrvanApi` is
 * checked without a cast. These are declarations only: they publish nothing.
 */
import type { OfAllAreas } from './areas.ts';
import type { FeatureGlobals } from './feature-globals.ts';
import type { ApiBridge, ApiGlobal } from './globals/api.ts';
import type { ChartmogulResultGlobal } from './globals/chartmogul-result.ts';
import type { ExecutionFallbackGlobal } from './globals/execution-fallback.ts';
import type { HostBridge, ShellPresentation, StartupGlobal } from './globals/host.ts';
import type { MarkdownEngineGlobal, MarkdownGlobal } from './globals/markdown.ts';
import type { PreferenceStorageGlobal, ThemeGlobal } from './globals/preferences.ts';
import type { ServiceExecutionRecoveryGlobal } from './globals/service-execution-recovery.ts';
import type { TaskExecutionScopesGlobal } from './globals/task-execution-scopes.ts';
import type { TaskPresentationGlobal } from './globals/task-presentation.ts';
import type { TaskPrivacyGlobal } from './globals/task-privacy.ts';
import type { TaskTabsGlobal } from './globals/task-tabs.ts';
import type {
  CalendarUtilsGlobal,
  FormatUtilsGlobal,
  IdUtilsGlobal,
  SiteUrlConfigGlobal,
  TextUtilsGlobal,
  TimeUtilsGlobal,
  UrlUtilsGlobal,
} from './globals/utilities.ts';
import type { WorkspaceStateGlobal } from './globals/workspace-state.ts';
import type { RendererRegistry } from './registry.ts';

/** Lent by the host before the first script runs; absent outside the application. */
export interface HostGlobals {
  readonly orvanBrowser?: HostBridge;
  readonly OrvanStartup?: StartupGlobal;
  readonly __orvanApiBridge?: ApiBridge;
}

/** Published by the scripts in the page's head. */
export interface HeadGlobals {
  readonly OrvanShellPresentation: ShellPresentation;
  /**
   * Has the same type as `OrvanShellPresentation` but may be undefined, so a reader must check for
   * it first.
   */
  readonly OrvanTabWindowPresentation?: ShellPresentation;
  readonly OrvanTheme: ThemeGlobal;
}

/** Published by the runtime scripts: each may use the ones that load before it. An area names its own in its contract. */
export interface ScriptGlobals extends OfAllAreas<'globals'> {
  /**
   * Being required here does not make a global present early: a script that reads one before its
   * publisher has run gets undefined, and the compiler does not notice.
   */
  readonly OrvanApi: ApiGlobal;
  readonly OrvanFormatUtils: FormatUtilsGlobal;
  readonly OrvanIdUtils: IdUtilsGlobal;
  readonly OrvanPreferenceStorage: PreferenceStorageGlobal;
  readonly OrvanSiteUrlConfig: SiteUrlConfigGlobal;
  readonly OrvanUrlUtils: UrlUtilsGlobal;
  readonly OrvanTimeUtils: TimeUtilsGlobal;
  readonly OrvanCalendarUtils: CalendarUtilsGlobal;
  readonly OrvanTextUtils: TextUtilsGlobal;
  readonly OrvanRenderer: RendererRegistry;
  readonly OrvanExecutionFallback: ExecutionFallbackGlobal;
  readonly OrvanTaskPrivacy: TaskPrivacyGlobal;
  readonly OrvanMarkdownEngine: MarkdownEngineGlobal;
  readonly OrvanMarkdown: MarkdownGlobal;
  readonly OrvanWorkspaceState: WorkspaceStateGlobal;
  readonly OrvanTaskExecutionScopes: TaskExecutionScopesGlobal;
  readonly OrvanServiceExecutionRecovery: ServiceExecutionRecoveryGlobal;
  readonly OrvanTaskTabs: TaskTabsGlobal;
  readonly OrvanTaskPresentation: TaskPresentationGlobal;
  readonly OrvanChartmogulResult: ChartmogulResultGlobal;
}

/**
 * A member that two of these groups declare with different types is a compile error here.
 */
export interface PageGlobals extends HostGlobals, HeadGlobals, ScriptGlobals, FeatureGlobals {}

/**
 * Merging needs an interface, as a type alias cannot be reopened, and `declare global` needs the
 * file to stay a module. The members are readonly, so a plain assignment to `window.OrvanApi` does
 * not compile.
 */
declare global {
  interface Window extends PageGlobals {}
}
