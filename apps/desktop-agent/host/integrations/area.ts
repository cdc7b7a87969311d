import type { Host, HostArea } from '../area.ts';
import { createCodexHandoff, createCodexRepositoryPicker } from './codex.ts';
import { createMediaPlayback, type MediaPlayback } from './media-playback.ts';

const RUNTIME_WAIT_MS = 10_000;

export function create({ areas, bridge, profile, shell }: Host): HostArea<MediaPlayback> {
  const media = createMediaPlayback(() => areas.tabs, bridge);

  return {
    service: media,
    listeners: { 'orvan-calendar:changed': () => bridge.events.pushToAll('orvan-calendar:changed') },
    connect() {
      const chooseRepository = createCodexRepositoryPicker(shell.dialogs, profile);
      const openInEditor = createCodexHandoff(shell.system, profile, async (session) => {
        const reply = await bridge.posts.callRuntimeResponse('/api/codex/session', session, RUNTIME_WAIT_MS);
        return reply?.isSaved === true;
      });
      bridge.mainIpc.handleForCaller('orvan-codex:choose-repository', ({ view }) => chooseRepository(view));
      bridge.mainIpc.handleForCaller('orvan-codex:open-vscode', (_, session) => openInEditor(session));
      media.connect();
    },
  };
}
