import { join } from 'node:path';

import {
  createEnrollmentDebug,
  type EnrollmentDebug,
  type EnrollmentDebugContext,
} from '#common/enrollment-debug/report.ts';
import { appendDiagnosticEvent } from '#common/logs/profile-logs.ts';
import { atomicWriteJson } from '#common/storage/atomic-write.ts';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { membersOf } from '#shared/checks.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import { runtimeLog } from '../../runtime/runtime-log.ts';

export interface EnrollmentDiagnostics {
  /** Writes a report of a failure, once. Null unless the release asks for such reports. */
  recordEnrollmentDebug(failure: unknown, context?: EnrollmentDebugContext): Promise<EnrollmentDebug | null>;
  /** The report of the first failure: later ones often only follow from it. */
  firstEnrollmentDebug(): EnrollmentDebug | null;
}

/** Tells support why a device could not get its access, without anything secret. */
export function createEnrollmentDiagnostics(
  sharedRootDir: string,
  env: EnvironmentVariables,
): EnrollmentDiagnostics {
  const reports = new WeakMap<object, EnrollmentDebug>();
  let first: EnrollmentDebug | null = null;

  return Object.freeze({
    async recordEnrollmentDebug(failure, context) {
      if (env.ORVAN_ENROLLMENT_DEBUG !== '1') return null;
      const key = membersOf(failure);
      const known = reports.get(key);
      if (known) return known;
      const report = createEnrollmentDebug(failure, context, [], env);
      reports.set(key, report);
      // The reports are an extra: what they tell of is handled whether or not they can be written.
      if (!first) {
        first = report;
        const file = join(sharedRootDir, 'data', 'enrollment-debug-first.json');
        await atomicWriteJson(file, report).catch(() => {});
      }
      await appendDiagnosticEvent(sharedRootDir, { event: 'enrollment_debug', debug: report }).catch(
        () => {},
      );
      runtimeLog.error(`${BRAND_NAME} enrollment debug`, JSON.stringify(report));
      return report;
    },
    firstEnrollmentDebug: () => first,
  } satisfies EnrollmentDiagnostics);
}
