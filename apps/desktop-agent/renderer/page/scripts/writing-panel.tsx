// The page of AI Write's panel, which the host shows over a website, a document or one of the UI's composers.
import { render } from 'preact';
import { shortcutKey } from '#shared/windows/shortcut-key.ts';
import type { WritingPanelApi } from '#shared/writing/panel.ts';
import type { VoiceCaptureGlobal } from '../../contracts/voice/voice-capture.ts';
import { LauncherChip } from '../writing-panel/launcher-chip.tsx';
import { PanelCard } from '../writing-panel/panel.tsx';
import { createPanelController, type PanelState } from '../writing-panel/panel-state.ts';
import { createSpokenInstruction } from '../writing-panel/spoken-instruction.ts';
import '../writing-panel/writing-panel.css';

interface Globals {
  readonly orvanWritingPanel: WritingPanelApi;
  readonly OrvanVoiceCapture?: VoiceCaptureGlobal;
}

const { orvanWritingPanel: api, OrvanVoiceCapture } = window as unknown as Globals;
const main = document.querySelector('main') as HTMLElement;
const status = document.querySelector('[role="status"]') as HTMLElement;
let toldHeight = 0;

const panel = createPanelController(api, draw);
const spoken = createSpokenInstruction(api, panel, OrvanVoiceCapture);
// Each opening begins with a height of the host's own.
panel.onLeave(() => (toldHeight = 0));

/** What is drawn once the pointer is up. A button that moved or went while it is being pressed would miss the press. */
let held: PanelState | undefined;
let isPressed = false;
let ending: ReturnType<typeof setTimeout> | undefined;

function draw(state: PanelState): void {
  // Of a press on a card that is gone nobody hears the end.
  isPressed &&= state.open;
  if (isPressed) {
    held = { ...state, focus: state.focus ?? held?.focus };
    return;
  }
  held = undefined;
  if (status.textContent !== state.announcement) status.textContent = state.announcement;
  const card = <PanelCard state={state} panel={panel} spoken={spoken} resize={resize} />;
  render(state.open ? card : state.launcher && <LauncherChip launch={api.launch} />, main);
}

function endPress(): void {
  isPressed = false;
  if (held) draw(held);
}

function resize(height: number): void {
  if (height === toldHeight) return;
  toldHeight = height;
  api.resize({ height }).catch(() => {});
}

/** Text belongs in the instruction, wherever the keyboard is. Only a button that has it keeps its blank. */
function isTyped({ key, target, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
  const isOnButton = target instanceof HTMLButtonElement && !target.disabled;
  const isText = key.length === 1 && !ctrlKey && !metaKey && !altKey;
  return isText && !(target instanceof HTMLTextAreaElement) && !(isOnButton && key === ' ');
}

/** How things stood when the person emptied the instruction. After the next change nothing there is to be undone. */
let emptiedDuring: PanelState['status'] | undefined;
addEventListener('input', ({ target }) => {
  const isEmptied = target instanceof HTMLTextAreaElement && target.value === '';
  emptiedDuring = isEmptied ? panel.state.status : undefined;
});

/**
 * Whether the key for undoing means what was typed in the instruction. Right after a change of the text that is
 * nothing.
 */
function undoesWords({ target }: Event): boolean {
  if (!(target instanceof HTMLTextAreaElement)) return false;
  const isEmptied = emptiedDuring === panel.state.status && document.queryCommandEnabled('undo');
  return target.value !== '' || isEmptied;
}

addEventListener('keydown', (event) => {
  const { open, menu } = panel.state;
  const isUndo =
    shortcutKey(event).toLowerCase() === 'z' && (event.ctrlKey || event.metaKey) && !event.shiftKey;
  if (isUndo && open && !undoesWords(event)) {
    event.preventDefault();
    void panel.undo();
  }
  if (open && !menu && isTyped(event)) document.querySelector('textarea')?.focus({ preventScroll: true });
  // Otherwise it is the host's, which closes the panel and has what is typed next for the text.
  if (event.key !== 'Escape' || !open || !menu) return;
  event.preventDefault();
  panel.change({ menu: undefined, focus: menu });
});
addEventListener('pointerdown', ({ button }) => {
  clearTimeout(ending);
  isPressed = button === 0;
});
// The click comes right after, unless the pointer has left the button.
for (const type of ['pointerup', 'pointercancel'])
  addEventListener(type, () => {
    ending = setTimeout(endPress);
  });
// At once: the next key is for what the press has led to.
addEventListener('click', endPress);
addEventListener('click', ({ target }) => {
  const isInList = target instanceof Element && target.closest('[data-list]');
  if (panel.state.menu && !isInList) panel.change({ menu: undefined });
});

void panel.connect();
