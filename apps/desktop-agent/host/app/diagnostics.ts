import { BRAND_NAME } from '#shared/brand-config.ts';
import { scrubDiagnosticEvent, scrubDiagnosticText } from './diagnostics-scrubber.ts';
import type { HostSettings } from './host-settings.ts';
import type { Installation } from './installation.ts';
import { createLifecycleDiagnostics, type LifecycleDiagnostics } from './lifecycle-diagnostics.ts';
import {
  type CrashReportClient,
  createOptionalDiagnostics,
  type OptionalDiagnostics,
} from './optional-diagnostics.ts';

export interface HostDiagnostics extends LifecycleDiagnostics {
  readonly reports: OptionalDiagnostics;
}

/** `service` is the crash-report client and address of a release. A source checkout has none and keeps to its log. */
export function createHostDiagnostics(options: {
  readonly settings: HostSettings;
  readonly installation: Installation;
  readonly enabled: () => boolean;
  readonly service?: { readonly load: () => CrashReportClient; readonly address: string };
}): HostDiagnostics {
  const { settings, installation, enabled, service } = options;
  const reports = createOptionalDiagnostics({
    load: () => {
      if (!service) throw new Error('This build has no crash-report service.');
      return service.load();
    },
    enabled,
    settings: { address: service?.address ?? '', sendPersonalData: false, beforeSend: scrubDiagnosticEvent },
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
