import { storageTrouble } from '#common/storage/storage-trouble.ts';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { hostLog } from './host-log.ts';

export interface StartStep {
  run(): unknown;
  /** Printed when the step fails and the application can do without it. Without one the start ends there. */
  readonly warning?: string;
}

const REPORT_LIMIT_MS = 2_000;

/** Takes the steps one after the other, each when the last one is done. Never fails: the person reads why not. */
export async function startDesktopApplication(options: {
  readonly steps: readonly StartStep[];
  /**
   * Whether the application is ending. Whoever quits meanwhile pulls the rug from under a step; that is no failure to
   * tell of.
   */
  readonly quitting: () => boolean;
  readonly report: (error: unknown) => void;
  /** Settles when everything reported has been sent, or the time is over. */
  readonly flushReports: (limitMs: number) => Promise<unknown>;
  /** Tells the person and quits. */
  readonly giveUp: (title: string, message: string) => Promise<void>;
}): Promise<void> {
  const { steps, quitting, report, flushReports, giveUp } = options;
  try {
    for (const step of steps) {
      if (quitting()) return;
      await runStep(step);
    }
  } catch (error) {
    if (quitting()) return;
    report(error);
    await flushReports(REPORT_LIMIT_MS).catch(() => {});
    await giveUp(
      `${BRAND_NAME} could not start`,
      storageTrouble(error) || errorMessage(error) || String(error),
    );
  }
}

async function runStep({ run, warning }: StartStep): Promise<void> {
  try {
    await run();
  } catch (error) {
    if (!warning) throw error;
    hostLog.warn(warning);
  }
}
