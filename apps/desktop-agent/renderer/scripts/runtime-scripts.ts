import type { None } from '#shared/contracts/contracts.ts';
import type { ScriptGlobals } from '../contracts/page-globals.ts';

export interface RuntimeScript {
  readonly name: string;
  /** What a script publishes for the ones after it. */
  readonly global?: keyof ScriptGlobals;
  /** Without these the page is of no use: one that throws ends the start. */
  readonly isEssential?: boolean;
}

const SCRIPTS = [
  { name: 'api-client', global: 'OrvanApi' },
  { name: 'format-utils', global: 'OrvanFormatUtils' },
  { name: 'id-utils', global: 'OrvanIdUtils' },
  { name: 'preference-storage', global: 'OrvanPreferenceStorage' },
  { name: 'site-url-config', global: 'OrvanSiteUrlConfig' },
  { name: 'url-utils', global: 'OrvanUrlUtils' },
  { name: 'time-utils', global: 'OrvanTimeUtils' },
  { name: 'calendar-utils', global: 'OrvanCalendarUtils' },
  { name: 'text-utils', global: 'OrvanTextUtils' },
  { name: 'components', global: 'OrvanRenderer', isEssential: true },
  { name: 'voice-capture', global: 'OrvanVoiceCapture' },
  { name: 'voice-input-controller', global: 'OrvanVoiceInput' },
  { name: 'auto-browse-controller', global: 'OrvanAutoBrowseVoice' },
  { name: 'task-privacy-controller', global: 'OrvanTaskPrivacy' },
  { name: 'onboarding-controller', global: 'OrvanOnboarding' },
  { name: 'markdown-engine', global: 'OrvanMarkdownEngine' },
  { name: 'markdown-renderer', global: 'OrvanMarkdown' },
  { name: 'browser-presentation-controller', global: 'OrvanBrowserPresentation' },
  { name: 'browser-surface-controller', global: 'OrvanBrowserSurface' },
  { name: 'workspace-state', global: 'OrvanWorkspaceState' },
  { name: 'task-execution-scopes', global: 'OrvanTaskExecutionScopes' },
  { name: 'service-execution-recovery', global: 'OrvanServiceExecutionRecovery' },
  { name: 'task-tabs', global: 'OrvanTaskTabs' },
  { name: 'task-presentation', global: 'OrvanTaskPresentation' },
  { name: 'chartmogul-result', global: 'OrvanChartmogulResult' },
  { name: 'resume-input', global: 'OrvanResumeInput' },
  { name: 'app', isEssential: true },
] as const satisfies readonly RuntimeScript[];

/** The scripts of the main window page, in the order in which they run once the runtime is ready. */
export const RUNTIME_SCRIPTS: readonly RuntimeScript[] = Object.freeze(SCRIPTS);

/** The components publish one more beside their own. */
type Published =
  Extract<(typeof SCRIPTS)[number], { readonly global: string }>['global'] | 'OrvanExecutionFallback';
/**
 * Compiles only when every global is published by a script. One that none publishes would be missing only in the
 * running page.
 */
export type AllArePublished = None<Exclude<keyof ScriptGlobals, Published>>;
