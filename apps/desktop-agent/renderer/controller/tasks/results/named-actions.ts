import type { AnswerButton, AnswerButtons } from '../../../contracts/tasks/conversation/answer-buttons.ts';
import type { ActionButton, ButtonActions } from '../../../contracts/tasks/conversation/conversation.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';

export type AnswerActions = ReturnType<typeof createNamedActions>;

type Run = (button: ActionButton) => unknown;

/** What the named buttons under an answer do. A button shows once some area has offered its action. */
export function createNamedActions(page: PageParts) {
  const actions = new Map<string, Run>();

  /** Takes all of one owner: `offer<'music'>({ … })`. */
  function offer<Owner extends keyof AnswerButtons>(offered: ButtonActions<AnswerButtons[Owner]>): void {
    for (const [name, carryOut] of Object.entries<Run>(offered)) actions.set(name, carryOut);
  }

  const onWrittenFile = (action: 'open' | 'show') => async (button: ActionButton) => {
    const path = button.dataset.filePath ?? '';
    const done = await window.orvanBrowser?.writtenFile?.({ path, action }).catch(() => null);
    const isGone = 'This file can’t be found any more. It may have been moved or deleted.';
    // Of a file that is there, the host says why it doesn't open.
    if (!done?.ok) feature('toast').show(done?.message || isGone);
  };

  offer<'answers'>({
    open_written_file: onWrittenFile('open'),
    show_written_file: onWrittenFile('show'),
    download_research_report: (button) => page.results.researchReport.download(button),
    attach_files: () => feature('chatAttachments').openPicker(document.getElementById('command-form')),
  });
  const has = (name: AnswerButton) => actions.has(name);
  const run = (name: AnswerButton, button: ActionButton) => actions.get(name)?.(button);
  feature('conversation').configure({
    canRunAction: (name) => name === 'grant_permission' || has(name),
    runAction: run,
  });
  return Object.freeze({ offer, has, run });
}
