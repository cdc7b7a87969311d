import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';

/** What the buttons under an answer do that concern the account, by the names of their actions. */
export function createAccountActions(
  page: PageParts,
): Readonly<Record<string, (retry: (command: string) => unknown) => unknown>> {
  const openRecovery = () => feature('accountRecovery').open();
  return {
    recover_hosted_access: openRecovery,
    reset_hosted_access: openRecovery,
    verify_email: () => page.settings.beginAccountIdentityChange({ source: 'ai_usage' }),
    open_billing: () => page.settings.openHostedAccount(),
    async recover_secure_storage(retry) {
      const { currentExecution } = page.stores.task.snapshot();
      const { secureStorageRecoveryAction, executableCommand, attachmentsRequired } = currentExecution ?? {};
      if (!(await feature('secureStorageRecovery').recover({ secureStorageRecoveryAction }))) return;
      if (attachmentsRequired)
        feature('toast').show('Attach your files again, then send the request to retry.');
      else if (executableCommand) retry(executableCommand);
    },
  };
}
