import { hostLog } from './host-log.ts';

/** What the host needs of a crash-report client. */
export interface CrashReportClient {
  /** Once, before anything else. */
  initialize(settings: CrashReportSettings): void;
  /** Nothing is sent while it is off. */
  setEnabled(enabled: boolean): void;
  withScope(callback: (scope: ReportScope) => void): void;
  captureException(error: unknown): void;
  /** False when reports were still waiting at the end of the time. */
  flush(timeoutMs: number): Promise<boolean>;
}

export interface CrashReportSettings {
  /** Where the reports go, with the project's public key. */
  readonly address: string;
  readonly sendPersonalData: false;
  /** Asked last thing before an event leaves; null drops it. */
  readonly beforeSend: (event: CrashEvent) => CrashEvent | null;
}

export interface CrashEvent {
  readonly message?: string;
  readonly exception?: { readonly values?: readonly CrashException[] | undefined };
  readonly breadcrumbs?: readonly unknown[];
  readonly request?: unknown;
  readonly user?: unknown;
  readonly [field: string]: unknown;
}

export interface CrashException {
  readonly type?: string;
  readonly value?: string;
  /** Where in our own code it came from, innermost first: file, line and column. */
  readonly places?: readonly string[];
}

export interface ReportScope {
  setLevel(level: 'fatal' | 'error' | 'warning'): void;
  setTag(name: string, value: string): void;
  setExtra(name: string, value: unknown): void;
}

export interface OptionalDiagnostics extends Pick<CrashReportClient, 'withScope' | 'captureException'> {
  /** Follows the person's choice; true when reports are sent. */
  configure(): boolean;
  flush(timeoutMs: number): Promise<boolean>;
}

/** Crash reports for those who allow them. Without consent the client is not even loaded. */
export function createOptionalDiagnostics(options: {
  readonly load: () => CrashReportClient;
  /** Read again for every event: consent may be withdrawn while one waits. */
  readonly enabled: () => boolean;
  readonly settings: CrashReportSettings;
  readonly logger?: Pick<typeof hostLog, 'warn'>;
}): OptionalDiagnostics {
  const { load, enabled, settings, logger = hostLog } = options;
  let client: CrashReportClient | undefined;
  let failed = false;

  /** Whether reports may be sent. Consent that cannot be read is none. */
  function allowed(): boolean {
    try {
      return enabled();
    } catch {
      return false;
    }
  }

  function configure(): boolean {
    if (!allowed()) {
      client?.setEnabled(false);
      return false;
    }
    try {
      client ??= loadClient();
      client.setEnabled(true);
      failed = false;
      return true;
    } catch {
      if (!failed) {
        logger.warn('Optional diagnostics could not initialize; local logging remains available.');
      }
      failed = true;
      return false;
    }
  }

  function loadClient(): CrashReportClient {
    const loaded = load();
    loaded.initialize({
      ...settings,
      beforeSend: (event) => (allowed() ? settings.beforeSend(event) : null),
    });
    return loaded;
  }

  return Object.freeze({
    configure,
    withScope(callback: (scope: ReportScope) => void) {
      if (configure()) client?.withScope(callback);
    },
    captureException(error: unknown) {
      if (configure()) client?.captureException(error);
    },
    flush: async (timeoutMs: number) => client?.flush(timeoutMs) ?? true,
  });
}
