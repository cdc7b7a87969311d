import type { SurfaceControls, SurfaceName } from '../../contracts/surfaces.ts';
import type { ChangeDraft, DictatedField, VoiceInput } from '../../contracts/voice/voice-input.ts';
import { changeControl, textFieldOf } from '../../page/voice/dictation/controls.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';

/** The microphone of every composer. Its text field stands in the same form. */
const BUTTONS: readonly {
  readonly [Surface in SurfaceName]: readonly [Surface, SurfaceControls[Surface]];
}[SurfaceName][] = [
  ['taskStarter', 'start-voice'],
  ['taskComposer', 'followup-voice'],
  ['assistantShell', 'assistant-dock-dictate'],
  ['task-queue', 'todo-voice'],
  ['browserAssistantPanel', 'browser-assistant-voice'],
  ['voiceMode', 'voice-mode-record'],
];

export function offerDictation(page: PageParts): void {
  const { surfaceState } = window.OrvanRenderer;
  const toggle = ({ currentTarget }: MouseEvent) => {
    const button = currentTarget as HTMLButtonElement;
    const field = textFieldOf(button.form);
    if (field) void page.voiceInput.toggle(button, field);
  };
  for (const [surface, id] of BUTTONS)
    page.lifetime.add(surfaceState(surface as 'taskStarter').on(id as 'start-voice', 'click', toggle));
  if (page.document.isInternal)
    page.lifetime.listen(window, 'beforeunload', (event) => keepRecording(event, page));
  page.lifetime.listen(document, 'keydown', (event) => {
    if (event.key !== 'Escape' || event.defaultPrevented || event.isComposing) return;
    if (!page.voiceInput.isActive()) return;
    page.voiceInput.stop({ discard: true });
    event.preventDefault();
  });
}

/** Asks before a document goes that is listening: it goes with its tab, and with it what is being said. */
function keepRecording(event: BeforeUnloadEvent, { voiceInput }: PageParts): void {
  if (voiceInput.isActive()) event.preventDefault();
}

export function createDictation(page: PageParts): VoiceInput {
  const { soleListener } = page;
  soleListener.onOther(() => {
    if (page.document.isInternal) return page.voiceInput.setAside();
    page.autoBrowse.stop();
    page.voiceMode.fallSilent();
  });
  return window.OrvanVoiceInput.create({
    apiRequest: window.OrvanApi.request,
    canTranscribe: async () => {
      const info = await window.orvanBrowser?.getAppInfo?.().catch(() => null);
      return info?.canTranscribe !== false;
    },
    getComposerOwner: (field) => ownerOf(field, page),
    getComposerPlace: (field) => placeOf(field, page),
    draftOf: (field) => draftOf(field, page),
    onListening: soleListener.listens,
    renderVoiceModeState: (state, details) => page.voiceMode.renderVoiceModeState(state, details),
  });
}

/**
 * The text and files of the field that is dictated into. Tasks share a composer, and so do the pages beside
 * which Ask is open.
 */
function draftOf(field: DictatedField, { unsentText, askSession }: PageParts): ChangeDraft | undefined {
  if (field.id === 'command') return unsentText.draftOfTask();
  if (field.id === 'browser-assistant-command') {
    const { threads } = askSession;
    const viewId = askSession.viewId();
    if (feature('settingsAsk').isActive()) return undefined;
    return (change) => threads.patch(viewId, { draft: change(threads.get(viewId).draft) });
  }
  return (change) => {
    changeControl(field, { value: change(field.value) });
    field.dispatchEvent(new InputEvent('input', { bubbles: true }));
  };
}

function placeOf(field: HTMLElement, { stores }: PageParts): string {
  if (field.id === 'command') return stores.task.snapshot().currentTaskId ?? '';
  return field.id === 'browser-assistant-command'
    ? (stores.browser.snapshot().activeBrowserViewId ?? '')
    : '';
}

/** What a composer belongs to at the moment: words that were meant for one task must not land in another. */
function ownerOf(field: HTMLElement, { stores, askSession, voiceMode }: PageParts): string {
  // A conversation of its own goes on wherever the user looks.
  const isOwnConversation =
    field.id === 'voice-mode-command' && !voiceMode.getBrowserAssistantVoiceSessionActive();
  if (isOwnConversation) return '';
  const { selectionEpoch, selectedTabId } = stores.workspace.snapshot();
  const { currentTaskId, taskRestoreEpoch } = stores.task.snapshot();
  // Turns don't count: a queued message that begins must not cut off who is speaking the next one.
  return JSON.stringify([
    ...[selectionEpoch, selectedTabId, currentTaskId, taskRestoreEpoch],
    ...[stores.browser.snapshot().activeBrowserViewId, askSession.thread().threadId],
  ]);
}
