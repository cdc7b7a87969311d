import type { ComposerState } from '#shared/page-tools/contract.ts';
import type { PageConnection } from '#shell/types/index.ts';

interface Recognition extends EventTarget {
  lang: string;
  start(): void;
  stop(): void;
}

/** What the page tells the host. */
export type ComposerMessage =
  'submit' | 'voice-mode' | 'set-minimized' | 'set-expanded' | 'drag-start' | 'drag-move' | 'drag-end';
export type ComposerChannel = `orvan-browser-composer:${ComposerMessage | 'state'}`;

/** Where the pointer drags it. */
export type ScreenPoint = Pick<PointerEvent, 'screenX' | 'screenY'>;

/** The page composer's page. Runs there as source text. */
export function runPageComposer(host: PageConnection<ComposerChannel>): void {
  const DRAG_DISTANCE = 4;
  const part = (id: string) => document.getElementById(id) as HTMLElement;
  const form = part('composer');
  const field = part('field') as HTMLTextAreaElement;
  const tell = (name: ComposerMessage, ...args: unknown[]) =>
    host.send(`orvan-browser-composer:${name}`, ...args);

  host.on('orvan-browser-composer:state', (state) => {
    const { minimized, expanded } = state as ComposerState;
    const opens = form.dataset.form === 'minimized' && !minimized;
    form.dataset.form = minimized ? 'minimized' : expanded ? 'expanded' : 'normal';
    part('expand').title = expanded ? 'Close expanded view' : 'Open expanded view';
    part('expand').ariaLabel = part('expand').title;
    if (opens) field.focus();
  });

  function write(text: string): void {
    field.value = text;
    field.dispatchEvent(new Event('input'));
    field.focus();
  }

  function submit(): void {
    if (field.value.trim() !== '') tell('submit', field.value.trim());
    write('');
  }

  field.addEventListener('input', () => (part('send').hidden = field.value.trim() === ''));
  field.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return;
    event.preventDefault();
    submit();
  });
  write('');

  let recognition: Recognition | undefined;
  function dictate(): void {
    const { webkitSpeechRecognition } = window as { webkitSpeechRecognition?: new () => Recognition };
    const say = (text: string) => (part('status').textContent = text);
    if (!webkitSpeechRecognition) {
      say('Dictation is unavailable');
      return;
    }
    recognition = new webkitSpeechRecognition();
    recognition.lang = navigator.language || 'en-US';
    recognition.addEventListener('result', (event) => {
      const { results } = event as Event & { results: SpeechRecognitionResultList };
      write(results[0]?.[0]?.transcript.trim() ?? '');
    });
    recognition.addEventListener('error', () => say('Try dictation again'));
    recognition.addEventListener('end', () => {
      recognition = undefined;
      part('dictate').ariaPressed = 'false';
      if (part('status').textContent === 'Listening…') say('');
    });
    part('dictate').ariaPressed = 'true';
    say('Listening…');
    recognition.start();
  }

  const clicks = {
    pill: () => tell('set-minimized', false),
    minimize: () => tell('set-minimized', true),
    expand() {
      tell('set-expanded', form.dataset.form !== 'expanded');
      field.focus();
    },
    voice: () => tell('voice-mode'),
    send: submit,
    dictate: () => (recognition ? recognition.stop() : dictate()),
  };
  for (const [id, click] of Object.entries(clicks)) part(id).addEventListener('click', click);

  let press: PointerEvent | undefined;
  let isDragging = false;
  const pointOf = ({ screenX, screenY }: PointerEvent): ScreenPoint => ({ screenX, screenY });
  form.addEventListener('pointerdown', (event) => {
    const isControl = (event.target as Element).closest('textarea, button:not(#pill, #handle)');
    if (event.button === 0 && !isControl) press = event;
  });
  form.addEventListener('pointermove', (event) => {
    if (!press) return;
    if (!isDragging) {
      if (Math.hypot(event.screenX - press.screenX, event.screenY - press.screenY) < DRAG_DISTANCE) return;
      isDragging = true;
      // The form now gets the click as well, so the end of a drag doesn't open the pill.
      form.setPointerCapture(event.pointerId);
      tell('drag-start', pointOf(press));
    }
    tell('drag-move', pointOf(event));
  });
  for (const end of ['pointerup', 'pointercancel'])
    addEventListener(end, () => {
      if (isDragging) tell('drag-end');
      press = undefined;
      isDragging = false;
    });
}
