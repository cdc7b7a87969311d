import { BRAND_NAME } from '#shared/brand-config.ts';
import { createCrashReportClient } from './crash-report-client.ts';
import { scrubDiagnosticEvent, scrubDiagnosticText } from './diagnostics-scrubber.ts';
import type { HostSettings } from './host-settings.ts';
import type { Installation } from './installation.ts';
import { createLifecycleDiagnostics, type LifecycleDiagnostics } from './lifecycle-diagnostics.ts';
import { createOptionalDiagnostics, type OptionalDiagnostics } from './optional-diagnostics.ts';

export interface HostDiagnostics extends LifecycleDiagnostics {
  readonly reports: OptionalDiagnostics;
}

export function createHostDiagnostics(options: {
  readonly settings: HostSettings;
  readonly installation: Installation;
  readonly enabled: () => boolean;
  /** Of the crash-report service. A build without one keeps to its log. */
  readonly reportAddress: string | undefined;
}): HostDiagnostics {
  const { settings, installation, enabled, reportAddress = '' } = options;
  const reports = createOptionalDiagnostics({
    load: createCrashReportClient,
    enabled,
    settings: { address: reportAddress, sendPersonalData: false, beforeSend: scrubDiagnosticEvent },
  });
  const lifecycle = createLifecycleDiagnostics({
    reports,
    scrubText: scrubDiagnosticText,
    brandName: BRAND_NAME,
    platform: () => process.platform,
    environment: () => settings.orvanEnvironment,
    appVersion: () => installation.version,
    // Their readers are engineers. Whoever has something to tell the person says it in a sentence.
    logger: { info: console.debug, warn: console.debug, error: console.debug },
  });
  return Object.freeze({ reports, ...lifecycle });
}
