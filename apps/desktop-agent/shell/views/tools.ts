import type { EngineAccess } from '../internals.ts';
import type { Done, EditCommand, ViewTools } from '../types/index.ts';
import { createFind } from './find.ts';
import type { LiveView } from './live-view.ts';

/** The engine's own names. */
const EDIT_COMMANDS: Record<EditCommand, string> = {
  undo: 'Undo',
  redo: 'Redo',
  cut: 'Cut',
  copy: 'Copy',
  paste: 'Paste',
  pasteAndMatchStyle: 'PasteAndMatchStyle',
  delete: 'Delete',
  selectAll: 'SelectAll',
};

export function createTools(live: LiveView, engine: EngineAccess): ViewTools {
  let toolsTarget: string | undefined;

  async function openDeveloperTools(): Promise<Done> {
    if (live.options.developerTools === false)
      return { ok: false, code: 'denied', message: 'This page does not allow developer tools.' };
    const { root } = engine.connection;
    const { targetId } = await root.send('Target.openDevTools', { targetId: live.targetId });
    toolsTarget = targetId;
    if (!live.state.change({ developerTools: true })) return { ok: true };
    live.events.emit('developer-tools', true);
    const off = root.on('Target.targetDestroyed', (destroyed) => {
      if (destroyed.targetId !== toolsTarget) return;
      off();
      toolsTarget = undefined;
      if (live.state.change({ developerTools: false })) live.events.emit('developer-tools', false);
    });
    return { ok: true };
  }

  return {
    async setZoom(zoom) {
      await live.own.link.command('setZoom', live.key, zoom);
      live.state.change({ zoom });
    },
    async setMuted(muted) {
      await live.own.link.command('setMuted', live.key, muted);
      live.state.change({ muted });
    },
    async edit(command) {
      // As a key press without a key: the engine then acts on whatever has the keyboard, in whichever frame.
      await live.session.send('Input.dispatchKeyEvent', {
        type: 'rawKeyDown',
        commands: [EDIT_COMMANDS[command]],
      });
    },
    async replaceMisspelling(word) {
      await live.session.send('Input.insertText', { text: word });
    },
    ...createFind(live),
    openDeveloperTools,
    async closeDeveloperTools() {
      if (toolsTarget === undefined) return;
      await engine.connection.root.send('Target.closeTarget', { targetId: toolsTarget });
    },
  };
}
