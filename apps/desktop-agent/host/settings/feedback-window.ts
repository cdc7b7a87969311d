import { BRAND_NAME } from '#shared/brand-config.ts';
import type { Shell, ShellWindow } from '#shell/types/index.ts';

/** The window's partition: in memory, and shared with nothing else. */
const PARTITION = 'orvanta-userreport';

/** Gives the function that shows the outside feedback service's form, in one window that can reach nothing of ours. */
export function createUserReportWindow(shell: Pick<Shell, 'windows' | 'partitions' | 'dialogs'>) {
  let opened: Promise<ShellWindow> | undefined;

  async function open(formUrl: string): Promise<ShellWindow> {
    const { permissions } = shell.partitions.get(PARTITION);
    const refusals = [permissions.answerCheck(() => false), permissions.answerRequest(() => false)];
    function forget(): void {
      opened = undefined;
      for (const end of refusals) end();
    }
    const window = await shell.windows
      .open({
        title: `${BRAND_NAME} feedback`,
        bounds: { width: 960, height: 720 },
        page: { partition: PARTITION },
      })
      .catch((error: unknown) => {
        forget();
        throw error;
      });
    window.on('closed', forget);
    window.page.answerWindowOpen(() => ({ action: 'deny' }));
    // The window may be closed at any moment of this.
    loadForm(window, formUrl).catch(() => {});
    return window;
  }

  async function loadForm(window: ShellWindow, formUrl: string): Promise<void> {
    const { page } = window;
    const { ok } = await page.load(formUrl);
    page.guardNavigation(({ frame }) => (frame === page.mainFrame ? 'block' : 'allow'));
    if (ok || window.state.closed) return;
    await shell.dialogs.message({
      window,
      kind: 'warning',
      message: 'Feedback could not load',
      detail: 'Check your internet connection, then close this window and choose Help → Send Feedback again.',
      buttons: ['OK'],
    });
  }

  return async function openUserReport(formUrl: string): Promise<ShellWindow> {
    opened ??= open(formUrl);
    const window = await opened;
    await window.show({ focus: true });
    return window;
  };
}
