import { textOf } from '#shared/checks.ts';
import type { AgentComposerFeature, ComposerPresentation } from '../../../contracts/skills/agent-composer.ts';

const MARGIN = 16;
const NARROWEST = 320;
const WIDEST = 760;

type Layout = 'agent' | 'task';

/** Keeps a pinned composer centred over its conversation, whatever else the window shows. */
export function createAgentComposer(page: Document): AgentComposerFeature {
  const [app, chat, surface, header, conversation, composer] = [
    '.app',
    '.agent-workspace-chat',
    '.main-surface',
    '.agent-workspace-chat .task-header',
    '.agent-workspace-chat .conversation-panel',
    '#command-form.composer',
  ].map((selector) => page.querySelector<HTMLElement>(selector));
  const listening = new AbortController();
  let presentation: (() => ComposerPresentation) | undefined;
  let unsubscribe = () => {};
  let frame = 0;

  function schedule(): void {
    cancelAnimationFrame(frame);
    if (!listening.signal.aborted) frame = requestAnimationFrame(place);
  }

  function clear(...layouts: readonly Layout[]): void {
    for (const layout of layouts) {
      app?.style.removeProperty(`--${layout}-composer-fixed-left`);
      app?.style.removeProperty(`--${layout}-composer-fixed-width`);
    }
  }

  function place(): void {
    const shown = presentation?.();
    const style = composer && getComputedStyle(composer);
    if (!app || !chat || shown?.browserVisible !== false || style?.position !== 'fixed') {
      clear('agent', 'task');
      return;
    }
    const layout = isAgentConversationLayout(shown, style) ? 'agent' : 'task';
    const widest = layout === 'agent' ? lengthOf(app, '--agent-composer-max', WIDEST) : WIDEST;
    const gutter = layout === 'agent' ? lengthOf(app, '--agent-composer-gutter', 0) : 0;
    const box = ((widest < WIDEST && header) || chat).getBoundingClientRect();
    if (box.width <= 0) return;

    const left = Math.max(MARGIN, box.left);
    const span = Math.max(0, Math.min(innerWidth - MARGIN, box.right) - left);
    const width = Math.min(Math.max(NARROWEST, span - gutter), widest);
    clear(layout === 'agent' ? 'task' : 'agent');
    app.style.setProperty(`--${layout}-composer-fixed-left`, `${left + Math.max(0, (span - width) / 2)}px`);
    app.style.setProperty(`--${layout}-composer-fixed-width`, `${width}px`);
  }

  if (app && chat) {
    const sizes = new ResizeObserver(schedule);
    for (const element of [chat, surface, header, conversation]) if (element) sizes.observe(element);
    const classes = new MutationObserver(schedule);
    classes.observe(app, { attributeFilter: ['class'] });
    addEventListener('resize', schedule, { signal: listening.signal });
    listening.signal.addEventListener('abort', () => {
      sizes.disconnect();
      classes.disconnect();
    });
    schedule();
  }

  return Object.freeze<AgentComposerFeature>({
    configure(given) {
      if (listening.signal.aborted) return;
      unsubscribe();
      presentation = given.presentation;
      unsubscribe = given.subscribe(schedule);
      schedule();
    },
    dispose() {
      listening.abort();
      cancelAnimationFrame(frame);
      unsubscribe();
      presentation = undefined;
      clear('agent', 'task');
    },
  });
}

/** Conversations with an agent have their own width. */
function isAgentConversationLayout(
  { execution, contract }: ComposerPresentation,
  style: CSSStyleDeclaration,
): boolean {
  const [presentation, action] = [textOf(execution?.presentation), textOf(execution?.action)];
  const isOfAgent = execution?.agentId || execution?.agentName || execution?.jobSearchState;
  if (presentation === 'conversation' || action === 'direct_answer' || isOfAgent) return true;
  const kind = contract?.version === 1 ? textOf(contract.kind) : '';
  const isExpected = presentation === '' && (action === '' || action === contract?.action);
  if (kind === 'agentTask' && isExpected) return true;
  if (presentation || action || kind) return false;
  return Number.parseFloat(style.maxWidth) < WIDEST;
}

function lengthOf(element: HTMLElement, name: string, otherwise: number): number {
  const length = Number.parseFloat(getComputedStyle(element).getPropertyValue(name));
  return Number.isFinite(length) ? length : otherwise;
}
