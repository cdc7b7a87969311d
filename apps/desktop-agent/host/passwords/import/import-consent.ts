// The window in which the person agrees that another browser's passwords are read. No page can agree for them.
import { BRAND_NAME } from '#shared/brand-config.ts';
import type { ShellWindow, Windows } from '#shell/types/index.ts';
import { TOOL_PAGE, writeToolPage } from '../../page-tools/contract.ts';
import { confirmPasswordImport } from './import-consent.in-page.ts';

export interface PasswordImportConsentModel {
  readonly browserName: string;
  readonly profileName: string;
}

/** Asks the person before passwords are taken over. Existing ones are kept in any case. */
export type ConfirmPasswordImport = (
  model: PasswordImportConsentModel,
  owner: ShellWindow | undefined,
) => Promise<boolean>;

const SIZE = Object.freeze({ width: 480, height: 560 });

export function createPasswordImportDialog(windows: Pick<Windows, 'open'>): ConfirmPasswordImport {
  let isOpen = false;

  return async (model, owner) => {
    if (isOpen || !owner || owner.state.closed) return false;
    isOpen = true;
    const { x, y, width, height } = owner.state.bounds;
    let window: ShellWindow | undefined;
    try {
      window = await windows.open({
        title: 'Import passwords',
        parent: owner,
        frame: 'none',
        resizable: false,
        bounds: {
          x: Math.round(x + (width - SIZE.width) / 2),
          y: Math.round(y + (height - SIZE.height) / 2),
          ...SIZE,
        },
        page: TOOL_PAGE,
      });
      const { page } = window;
      page.answerWindowOpen(() => ({ action: 'deny' }));
      await writeToolPage(page, {
        title: 'Import passwords',
        style: STYLE,
        body: BODY,
        script: () => {},
        data: null,
      });
      const [agreed] = await Promise.all([
        page.call(confirmPasswordImport, [model]),
        window.show({ focus: true }),
      ]);
      return agreed === true;
    } catch {
      // The window or its owner was closed.
      return false;
    } finally {
      isOpen = false;
      await window?.destroy().catch(() => {});
    }
  };
}

const STYLE = `
body { height: 100vh; background: var(--surface-raised); }
main { display: flex; flex-direction: column; gap: var(--space-4); height: 100%; padding: var(--space-6) var(--space-5) var(--space-5); }
h1, h2, p { margin: 0; }
h1 { font-size: var(--text-headline); font-weight: var(--weight-strong); line-height: var(--leading-tight); }
h2 { font-size: var(--text-body); font-weight: var(--weight-strong); }
.muted { color: var(--text-muted); }
.box { display: grid; gap: var(--space-1); padding: var(--space-3) var(--space-4); border-radius: var(--radius-large); background: var(--surface-sunken); overflow-wrap: anywhere; }
footer { display: flex; justify-content: end; gap: var(--space-2); margin-top: auto; }`;

const BODY = `<main role="dialog" aria-modal="true" aria-labelledby="title" aria-describedby="description">
<div><h1 id="title">Import passwords</h1><p id="description" class="muted">Bring your saved sign-ins into ${BRAND_NAME}.</p></div>
<section class="box" aria-label="Import source"><span id="browser" class="muted"></span><strong id="profile"></strong></section>
<section class="box"><h2>Your passwords stay on this Mac</h2>
<p class="muted">Encrypted on this device, never sent to ${BRAND_NAME} servers. Your browser’s passwords stay unchanged.</p></section>
<p><span id="permission"></span> <span class="muted">Enter it only in the macOS security prompt.</span></p>
<p class="muted">Existing saved passwords are kept.</p>
<footer><button type="button" id="decline" class="ui-button ui-button--quiet">Not now</button>
<button type="button" id="agree" class="ui-button ui-button--primary">Import passwords</button></footer></main>`;
