import type { DictationEvents } from '../../contracts/voice/voice-input.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';
import { askNext } from '../tasks/contract.ts';

/** Joins the buttons, keys and events of the page to the spoken conversation. */
export function offerVoiceMode(page: PageParts): void {
  const { lifetime } = page;
  const { workspace } = page.stores;
  const { surfaceState } = window.OrvanRenderer;
  const controls = surfaceState('voiceMode');
  const isOpen = () => controls.get('voice-mode-panel').hidden === false;

  /** The task beside whose reply field the microphone was opened. */
  let besideTask: string | null = null;

  /** Two listeners would hear each other's answers. */
  const open = ({ currentTarget }: MouseEvent) => {
    page.autoBrowse.stop();
    const { form: anchor, id } = currentTarget as HTMLButtonElement;
    besideTask = id === 'followup-voice-mode' ? page.stores.task.snapshot().currentTaskId : null;
    page.voiceMode.openVoiceMode({ newSession: true, anchor });
  };

  /** A conversation of its own would know nothing of the question that its task has put. */
  function isReplyToTask(): boolean {
    if (!besideTask || besideTask !== page.stores.task.snapshot().currentTaskId) return false;
    const isAsking = Boolean(page.stores.tabs.session(besideTask)?.inlineApproval);
    return isAsking || feature('proposals').isWaiting(besideTask);
  }

  function heed(text: string): void {
    if (!isReplyToTask()) return void page.voiceMode.heed(text);
    page.voiceMode.endVoiceMode();
    void askNext(page, text);
  }

  const openBesidePage = () => {
    page.autoBrowse.stop();
    page.voiceMode.toggleBrowserAssistantVoiceConversation();
  };

  /** Beside a page the answer stands in the conversation, and only "Speaking" would be left to see. */
  const stopAudio = () => {
    if (page.voiceMode.getVoiceModeState() === 'speaking') page.voiceMode.returnToPreviousChatFromVoiceMode();
    else page.voiceMode.stopVoiceModeSpeech();
  };

  for (const end of [
    surfaceState('taskStarter').on('start-voice-mode', 'click', (event) => {
      page.voiceEducation.markUsed();
      open(event);
    }),
    surfaceState('taskComposer').on('followup-voice-mode', 'click', open),
    surfaceState('assistantShell').on('assistant-dock-voice', 'click', open),
    surfaceState('browserAssistantPanel').on('browser-assistant-voice-mode', 'click', openBesidePage),
    controls.on('voice-mode-dock', 'click', () => page.voiceMode.handleVoiceModeDockClick()),
    controls.on('voice-mode-hide', 'click', () => page.voiceMode.hideVoiceMode()),
    controls.on('voice-mode-close', 'click', () => page.voiceMode.endVoiceMode()),
    controls.on('voice-mode-cancel', 'click', () => page.voiceMode.returnToPreviousChatFromVoiceMode()),
    controls.on('voice-mode-retry', 'click', () => page.voiceMode.askAgain()),
    controls.on('voice-mode-stop-audio', 'click', stopAudio),
    controls.on('voice-mode-open-task', 'click', () => page.voiceMode.openVoiceModeTask()),
    controls.on('voice-mode-form', 'submit', (event) => event.preventDefault()),
    window.orvanBrowser?.onOpenTask?.(() => isOpen() && page.voiceMode.leaveForTask()),
  ])
    if (end) lifetime.add(end);

  let { selectedTabId, selectedTabDocumentKind } = workspace.snapshot();
  lifetime.add(
    workspace.subscribe((now) => {
      if (now.selectedTabId === selectedTabId && now.selectedTabDocumentKind === selectedTabDocumentKind)
        return;
      ({ selectedTabId, selectedTabDocumentKind } = now);
      // Only then is it known whether Ask stands beside the page.
      if (isOpen()) requestAnimationFrame(() => page.voiceMode.makeRoomForWebsite());
    }),
  );

  lifetime.listen(document, 'voice-transcript-ready' as 'input', (event) => {
    if ((event.target as HTMLElement).id !== 'voice-mode-command') return;
    const { text } = (event as unknown as DictationEvents['voice-transcript-ready']).detail;
    if (text.trim()) heed(text.trim());
  });
  lifetime.listen(window, 'resize', () => isOpen() && page.voiceMode.positionVoiceModeCapturePanel());
  // What opens above the panel has taken the key by then; what lies below it must not hear of it.
  lifetime.listen(document, 'keydown', (event) => {
    if (event.key !== 'Escape' || event.defaultPrevented || event.isComposing) return;
    if (isOpen()) {
      if (page.voiceMode.isVoiceModeCapture()) page.voiceMode.returnToPreviousChatFromVoiceMode();
      else page.voiceMode.hideVoiceMode();
    } else if (page.voiceInput.isActive()) page.voiceInput.stop({ discard: true });
    else return;
    event.preventDefault();
  });
}
