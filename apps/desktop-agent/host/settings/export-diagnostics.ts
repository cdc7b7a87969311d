import { readFile } from 'node:fs/promises';
import { release as osVersion } from 'node:os';
import { join } from 'node:path';

import { atomicWrite } from '#common/storage/atomic-write.ts';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { errorCode } from '#shared/coded-error.ts';
import type { MethodResult } from '#shared/contracts/host.ts';
import { parseJson } from '#shared/parse-json.ts';
import { withoutSecrets } from '#shared/secrets/secret-members.ts';
import type { AppInfo } from '#shared/settings/contract.ts';
import type { Dialogs, ShellWindow } from '#shell/types/index.ts';
import type { ReleaseConfig } from '../app/release-config.ts';

const MOST_LINES = 100;

interface DiagnosticsSources {
  readonly dialogs: Pick<Dialogs, 'saveFile'>;
  readonly window: ShellWindow | undefined;
  readonly productName: string;
  readonly info: AppInfo;
  readonly release: ReleaseConfig;
  readonly runtime: { readonly localServerReady: boolean; readonly openBrowserPageCount: number };
  /** The folders with the logs of the active profile and of the runtime itself. */
  readonly profileData: string;
  readonly runtimeData: string;
}

/** Saves the file that the person can send to support. Lines of an older version may hold what is masked today. */
export async function exportDiagnostics(
  sources: DiagnosticsSources,
): Promise<MethodResult<'exportDiagnostics'>> {
  const filePath = await sources.dialogs.saveFile({
    window: sources.window,
    title: `Export ${BRAND_NAME} diagnostics`,
    defaultPath: `${BRAND_NAME}-diagnostics-${new Date().toISOString().slice(0, 10)}.json`,
    filters: [{ name: 'JSON', extensions: ['json'] }],
  });
  if (!filePath) return { ok: false, canceled: true };
  const diagnostics = withoutSecrets(await collectDiagnostics(sources));
  await atomicWrite(filePath, `${JSON.stringify(diagnostics, null, 2)}\n`);
  return { ok: true, filePath };
}

async function collectDiagnostics(sources: DiagnosticsSources) {
  const { info, release, profileData, runtimeData } = sources;
  const { version, environment, packaged, distribution, updater } = info;
  const firstFailure = () =>
    readFile(join(runtimeData, 'enrollment-debug-first.json'), 'utf8').then(parseJson, () => null);
  return {
    generatedAt: new Date().toISOString(),
    app: { name: sources.productName, version, environment, packaged },
    system: { platform: process.platform, architecture: process.arch, osVersion: osVersion() },
    release: { environment, channel: release.releaseChannel || 'development', distribution, updater },
    runtime: sources.runtime,
    ...(release.enrollmentDebug === true && {
      enrollmentDebug: { enabled: true, firstFailure: (await firstFailure()) ?? null },
    }),
    logs: {
      actionLog: await readDiagnosticLog(join(profileData, 'action-log.jsonl')),
      aiExchangeLog: await readDiagnosticLog(join(profileData, 'ai-exchange-log.jsonl')),
      serviceDiagnostics: await readDiagnosticLog(join(profileData, 'service-diagnostics.jsonl')),
      startupDiagnostics: await readDiagnosticLog(join(runtimeData, 'service-diagnostics.jsonl')),
    },
  };
}

/** The end of a log, oldest first. Never fails. */
export async function readDiagnosticLog(file: string): Promise<unknown[]> {
  try {
    const lines = (await readFile(file, 'utf8')).split('\n').filter((line) => line.trim());
    return lines.slice(-MOST_LINES).map((line) => parseJson(line) ?? { malformed: true });
  } catch (error) {
    return errorCode(error) === 'ENOENT' ? [] : [{ error: 'Log unavailable' }];
  }
}
