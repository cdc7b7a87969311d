import { feature } from '../feature.ts';
import type { ControllerArea, PageParts } from '../page-parts.ts';

export const writingArea: ControllerArea = {
  localAgents: () => ({ writing: ({ execution }) => feature('writingAgentTask').turn(execution) }),
  start: offerComposerWriting,
};

function offerComposerWriting(page: PageParts): void {
  if (!window.orvanBrowser?.openWritingComposer) return;
  const { askSession } = page;
  const { privacy, task } = page.stores;
  const writing = feature('composerWriting');
  const isPrivate: Readonly<Record<string, () => boolean>> = {
    'start-command': () => privacy.isDraft(),
    command: () => privacy.isCurrent(),
    'browser-assistant-command': () => askSession.isPrivate(),
  };
  const conversation: Readonly<Record<string, () => string | null>> = {
    command: () => task.snapshot().currentTaskId,
    'browser-assistant-command': () => askSession.viewId(),
  };
  writing.configure({
    isPrivate: ({ id }) => isPrivate[id]?.() ?? true,
    conversationOf: ({ id }) => conversation[id]?.() ?? '',
    // Its suggestions would lie behind AI Write's panel.
    onWritten: () => page.composer.closeComposerAutocomplete(),
  });
  feature('composerAddMenu').configure({ onWriting: (composer) => void writing.open(composer) });
  page.lifetime.add(writing.dispose);
}
