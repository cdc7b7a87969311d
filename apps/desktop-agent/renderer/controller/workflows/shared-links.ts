import { errorMessage } from '#shared/coded-error.ts';
import { brandText } from '../../page/utilities/brand-text.ts';
import type { PageParts } from '../page-parts.ts';

/**
 * Shows what an automation that was shared by a link does, and runs it once the user agrees. The host has checked the
 * slug.
 */
export async function reviewSharedWorkflow(page: PageParts, slug: string): Promise<void> {
  // A new profile has no catalog before its policy.
  await window.OrvanApi.json('/api/config/request', { method: 'POST' }).catch(() => null);
  try {
    const { workflow } = await window.OrvanApi.json(`/api/workflows/public/${encodeURIComponent(slug)}`, {
      cache: 'no-store',
    });
    const riskNote =
      workflow.risk === 'read_only'
        ? 'This automation only reads information.'
        : brandText('{{BRAND_NAME}} will request approval before any final change.');
    const isConfirmed = await page.dialogs.confirmOrvanAction({
      title: `Run ${workflow.name}?`,
      detail: `${workflow.description} ${riskNote} It will use your own connected apps and permissions.`,
      confirmLabel: 'Run automation',
      cancelLabel: 'Not now',
      comesUnasked: true,
    });
    if (isConfirmed) await page.workflows.runComposedWorkflow(workflow.id, { workflow });
  } catch (failure) {
    await page.dialogs.openOrvanDialog({
      title: 'Shared automation unavailable',
      detail: errorMessage(failure) || brandText('{{BRAND_NAME}} could not open this shared automation.'),
      confirmLabel: 'Close',
    });
  }
}
