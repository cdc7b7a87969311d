import { render } from 'preact';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { LanguageModel } from '#shared/settings/contract.ts';
import { ModelNotice } from './model-notice.tsx';

test.each<[LanguageModel, string]>([
  ['none', 'ORVAN_MODEL_NAME=my-model npm start'],
  ['own', ''],
  ['service', ''],
])(
  'Home tells how to connect a language model only while there is none (%s)',
  async (languageModel, command) => {
    const getAppInfo = vi.fn(async () => ({ languageModel, startCommand: 'npm start' }));
    vi.stubGlobal('orvanBrowser', { getAppInfo });
    const root = document.createElement('div');
    onTestFinished(() => {
      render(null, root);
      vi.unstubAllGlobals();
    });
    render(<ModelNotice />, root);
    await vi.waitFor(() => expect(getAppInfo).toHaveBeenCalled());
    await vi.waitFor(() =>
      expect(root.querySelector('code')?.textContent ?? '').toMatch(new RegExp(`${command}$`)),
    );
    expect(root.querySelector('details') !== null).toBe(command !== '');
  },
);
