import { feature } from '../feature.ts';
import type { ControllerArea, PageParts } from '../page-parts.ts';

export const writingArea: ControllerArea = {
  localAgents: () => ({ writing: ({ execution }) => feature('writingAgentTask').turn(execution) }),
  start: offerComposerWriting,
};

function offerComposerWriting(page: PageParts): void {
  if (!window.orvanBrowser?.openWritingComposer) return;
  const { privacy } = page.stores;
  const writing = feature('composerWriting');
  const isPrivate: Readonly<Record<string, () => boolean>> = {
    'start-command': () => privacy.isDraft(),
    command: () => privacy.isCurrent(),
    'browser-assistant-command': () => page.askSession.isPrivate(),
  };
  writing.configure({
    isPrivate: ({ id }) => isPrivate[id]?.() ?? true,
    // Its suggestions would lie behind AI Write's panel.
    onWritten: () => page.composer.closeComposerAutocomplete(),
  });
  feature('composerAddMenu').configure({ onWriting: (composer) => void writing.open(composer) });
  page.lifetime.add(writing.dispose);
}
