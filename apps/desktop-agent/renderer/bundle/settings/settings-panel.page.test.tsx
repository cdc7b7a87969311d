import { render } from 'preact';
import { expect, onTestFinished, test, vi } from 'vitest';
import { accountState, findOutIfLocal } from './account/account-identity.ts';
import { FeedbackDialog } from './feedback/feedback-dialog.tsx';
import { feedbackForm } from './feedback/feedback-form.ts';
import { SettingsPanel } from './settings-panel.tsx';
import { settings } from './settings-state.ts';

test.each([
  [false, true],
  [true, false],
])(
  'the account is called online, and support in reach, only with a service elsewhere',
  async (usesOwnService, isTold) => {
    vi.stubGlobal('orvanBrowser', { getAppInfo: async () => ({ usesOwnService }) });
    const { prototype } = HTMLDialogElement;
    Object.assign(prototype, { showModal() {}, close() {} });
    onTestFinished(() => {
      render(null, document.body);
      for (const name of ['showModal', 'close']) Reflect.deleteProperty(prototype, name);
      vi.unstubAllGlobals();
    });
    await findOutIfLocal();
    accountState.patch({ account: { verified: true, primaryEmail: 'ada@example.com' } as never });
    settings.showRoute('preferences', 'account');
    feedbackForm.patch({ open: true, kind: 'message' });
    render([<SettingsPanel key="panel" />, <FeedbackDialog key="feedback" />], document.body);
    const text = document.body.textContent;
    expect(text).toContain('Verified by email');
    for (const claim of ['account online', 'across devices', 'We will send your message'])
      expect(text.includes(claim)).toBe(isTold);
  },
);
