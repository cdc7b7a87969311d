// The host's half of saving and filling passwords in websites: takes the messages of their pages and follows tabs.
import { membersOf, type Unread, withoutAbsent } from '#shared/checks.ts';
import type { Frame, PageView, Sender } from '#shell/types/index.ts';
import type { AuthorizedIpcRegistrar } from '../bridge/authorized-ipc.ts';
import { createSurfaceIpc } from '../bridge/surface-ipc.ts';
import { createPasswordFilling } from './filling.ts';
import { createFlows } from './flows.ts';
import type { AuthorizeOwner } from './owner-check/authorization.ts';
import { type CurrentDocument, createPageDocuments, type GetPageOwner } from './page-documents.ts';
import type {
  PageSetup,
  PasswordChannel,
  PasswordMessage,
  PasswordMessages,
} from './pages/password-manager.in-page.ts';
import type { PasswordPrompt } from './prompt/password-prompt.ts';
import type { PasswordRecords } from './records.ts';
import { createPasswordSaving } from './saving.ts';

export interface WebsitePasswordController {
  /** Forgets a page that has gone, or with none everything that is under way. */
  reset(page?: PageView): void;
  /** Another tab is in front: ends the question that is open. */
  dismiss(): void;
  /** The page is about to get another document, or has it already. */
  navigating(page: PageView, arrived?: boolean): void;
  committed(page: PageView, httpStatus: number): void;
  /** Asks again whether to save the page's last sign-in. False when there is none. */
  reopen(page: PageView): Promise<boolean>;
  /** What is typed now takes the place of the last sign-in's password, also in a form that nobody understands. */
  passwordTyped(page: PageView): void;
}

export function createWebsitePasswordController(parts: {
  readonly ownerOf: GetPageOwner;
  readonly records: PasswordRecords;
  readonly prompt: PasswordPrompt;
  readonly authorize: AuthorizeOwner;
  readonly seal: (text: string) => Promise<Uint8Array>;
  readonly unseal: (sealed: Uint8Array) => Promise<string>;
  /** The person's answer to whether they want passwords saved at all. */
  readonly setup: (enabled: boolean) => void;
  readonly onAuthentication: (page: PageView, frame: Frame) => void;
  readonly onWaiting?: (page: PageView, isWaiting: boolean) => void;
  readonly ipc: AuthorizedIpcRegistrar;
  readonly now?: () => number;
}): WebsitePasswordController {
  const { ownerOf, prompt, onWaiting = () => {}, now = Date.now } = parts;
  const documents = createPageDocuments(ownerOf, now);
  const flows = createFlows(prompt);
  const ground = { ...parts, documents, flows, onWaiting, now };
  const filling = createPasswordFilling(ground);
  const saving = createPasswordSaving(ground);

  function configure(sender: Sender, message: unknown): PageSetup {
    const owner = documents.configure(sender, message);
    if (!owner) return { enabled: false };
    const { enabled, active, autoSignIn } = owner;
    return enabled
      ? { enabled, autoSignIn: active && autoSignIn, signsIn: autoSignIn }
      : { enabled, offerSetup: true };
  }

  async function introduce({ page, document, owner }: CurrentDocument): Promise<void> {
    if (!owner.active || owner.enabled || !owner.offerSetup || document.introduced) return;
    document.introduced = true;
    const isNewest = flows.begin('fill', page);
    const choice = await prompt.show(page, { kind: 'enable', origin: owner.origin });
    const present = ownerOf(page);
    const isCurrent = isNewest() && present?.profileId === owner.profileId && present.offerSetup;
    if (isCurrent && (choice === 'save' || choice === 'dismiss')) parts.setup(choice === 'save');
  }

  // Which pages are answered at all, `ownerOf` says.
  const ipc = createSurfaceIpc<PasswordChannel>(parts.ipc, ({ view, frame }) => frame === view.mainFrame);
  function answer(name: PasswordMessage, reply: (sender: Sender, message: unknown) => unknown): void {
    const refusal = { ok: false, enabled: false };
    ipc.handle(
      `orvan-browser-page:passwords-${name}`,
      async (sender, message) => {
        try {
          return (await reply(sender, message)) ?? { ok: true };
        } catch {
          return refusal;
        }
      },
      { deniedResult: refusal, invalidResult: refusal },
    );
  }
  function answerCurrent(
    name: PasswordMessage,
    reply: (current: CurrentDocument, message: unknown) => unknown,
    accepts: Parameters<typeof documents.current>[2] = {},
  ): void {
    answer(name, (sender, message) => {
      const current = documents.current(sender, message, accepts);
      return current && reply(current, message);
    });
  }

  answer('configure', configure);
  answerCurrent('introduce', introduce, { mayBeDisabled: true });
  answerCurrent(
    'username',
    ({ document }, message) =>
      documents.rememberUsername(
        document,
        membersOf(message as Unread<PasswordMessages['username']>).username,
      ),
    { mayLeave: true },
  );
  answerCurrent('find', filling.offer);
  answerCurrent('enter', ({ page }) => prompt.enter(page));
  answerCurrent('withdraw', ({ page }) => flows.end({ page, kind: 'fill' }));
  answerCurrent('confirm-login', filling.confirmLogin);
  answerCurrent('save', saving.capture, { mayLeave: true });
  answerCurrent('loaded', saving.loaded);
  answerCurrent('reject', saving.rejectAttempt);

  return Object.freeze({
    reset(page) {
      flows.end(withoutAbsent({ page }));
      if (page) {
        saving.forget(page);
        documents.forget(page);
      } else {
        saving.clear();
        documents.clear();
      }
    },
    dismiss: () => flows.end(),
    navigating(page, arrived = false) {
      saving.committed(page, false);
      // What is known and asked is that document's by now.
      if (arrived) return;
      documents.leaving(page);
      flows.end({ page, kind: 'fill' });
    },
    committed: (page, httpStatus) => saving.committed(page, httpStatus >= 200 && httpStatus < 300),
    reopen: saving.reopen,
    passwordTyped: saving.forget,
  } satisfies WebsitePasswordController);
}
