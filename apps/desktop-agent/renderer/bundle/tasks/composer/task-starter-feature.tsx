import { render } from 'preact';
import type {
  TaskStarterFeature,
  TaskStarterHandlers,
} from '../../../contracts/tasks/composer/task-starter.ts';
import { flushSync } from '../../core/flush-sync.ts';
import { privateMode } from '../../core/notices/private-mode.ts';
import { pageLifetime } from '../../core/page-lifetime.ts';
import { surfaceState } from '../../core/surface-state.ts';
import { placeholderFor, TaskStarter } from './task-starter.tsx';
import { createTypedPromptDemo } from './typed-prompt-demo.ts';

/** Draws the composer of Home into its place and lets the page controller drive it. */
export function createTaskStarter(root: HTMLElement | null): TaskStarterFeature {
  const controls = surfaceState('taskStarter');
  const lifetime = pageLifetime.create(window);
  let handlers: TaskStarterHandlers = {};
  let isDisposed = false;

  const field = () => root?.querySelector<HTMLElement>('#start-command');
  const demo = createTypedPromptDemo({
    view: {
      setText(value) {
        controls.patch('start-command', { value });
        handlers.onResize?.();
      },
      setSubmitting(isSubmitting) {
        controls.className('start-command-form', 'is-demo-submitting', isSubmitting);
        controls.patch('start-send', { 'aria-pressed': isSubmitting ? 'true' : undefined });
      },
      focus: () => field()?.focus(),
      blur: () => field()?.blur(),
    },
    prefersReducedMotion: () => matchMedia('(prefers-reduced-motion: reduce)').matches,
    wait: (ms) => new Promise((resolve) => setTimeout(resolve, ms)),
  });

  // What the user does goes before what is shown to them.
  const guarded = (): TaskStarterHandlers => ({
    ...handlers,
    onInput(input) {
      demo.cancel();
      handlers.onInput?.(input);
    },
    onSubmit() {
      demo.cancel();
      handlers.onSubmit?.();
    },
  });

  function dispose(): void {
    if (isDisposed) return;
    isDisposed = true;
    demo.cancel();
    lifetime.dispose();
    if (root) render(null, root);
    handlers = {};
  }

  if (root) flushSync(() => render(<TaskStarter handlers={guarded} />, root));
  // Dictation writes its own placeholder meanwhile; the private draft has the last word.
  lifetime.add(
    privateMode.subscribe(() =>
      controls.patch('start-command', { placeholder: placeholderFor(privateMode.isEnabled()) }),
    ),
  );
  lifetime.add(dispose);

  return {
    configure(given) {
      if (!isDisposed) handlers = { ...handlers, ...given };
    },
    setIntent({ kind = 'task', domain = '' } = {}) {
      if (isDisposed) return;
      const isAddress = kind === 'navigate';
      const label = isAddress ? `Open ${domain}` : 'Start task';
      controls.className('start-command-form', 'is-url-intent', isAddress);
      controls.patch('start-command-form', { 'data-submit-intent': isAddress ? 'navigate' : 'task' });
      controls.patch('start-send', { 'aria-label': label, title: label });
    },
    demonstrate: async (text, options) => !isDisposed && demo.demonstrate(text, options),
    privacy: Object.freeze({
      isDraft: privateMode.isEnabled,
      setDraft: (isPrivate: unknown) => !isDisposed && privateMode.set(isPrivate),
    }),
    dispose,
  };
}
