import { withTakenBack } from '#shared/tasks/unsent-text.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';
import { askNext } from '../tasks/contract.ts';

/** Says what the buttons under an answer do that concern the account. */
export function offerAccountActions(page: PageParts): void {
  const openRecovery = () => feature('accountRecovery').open();
  page.answerActions.offer<'account'>({
    recover_hosted_access: openRecovery,
    reset_hosted_access: openRecovery,
    verify_email: () => page.settings.beginAccountIdentityChange({ source: 'ai_usage' }),
    open_billing: () => page.settings.openHostedAccount(),
    async recover_secure_storage() {
      const { currentExecution } = page.stores.task.snapshot();
      const { secureStorageRecoveryAction, executableCommand, attachmentsRequired } = currentExecution ?? {};
      if (!(await feature('secureStorageRecovery').recover({ secureStorageRecoveryAction }))) return;
      if (attachmentsRequired) {
        feature('toast').show('Attach your files again, then send the request to retry.');
        const composer = window.OrvanRenderer.surfaceState('taskComposer');
        const value = withTakenBack([executableCommand ?? ''], composer.get('command').value);
        composer.patch('command', { value });
        feature('chatAttachments').openPicker(document.getElementById('command-form'));
      } else if (executableCommand) void askNext(page, executableCommand, { suppressUserMessageCount: true });
    },
  });
}
