import type {
  ContextualGuidance,
  ContextualGuidanceFeature,
  GuidanceOptions,
  TipId,
} from '../../../contracts/onboarding/guidance.ts';
import { Button } from '../../core/controls/button.tsx';
import { mountStore } from '../../core/mount.tsx';
import { feature } from '../../core/registry.ts';
import { createAgentTipCards, keyOf } from './agent-tips.ts';
import { createGuidanceCounters, DWELL_MS } from './guidance-counters.ts';
import './guidance.css';

const LOOK_MS = 1000;
const SETTLE_MS = 200;

/** Introduces features one at a time, where they are of use and when nobody is busy. */
export const contextualGuidance: ContextualGuidanceFeature = { init: startGuidance };

function startGuidance(options: GuidanceOptions): ContextualGuidance {
  const { getContext } = options;
  const host = window.orvanBrowser ?? {};
  const counters = createGuidanceCounters(options.storage, sessionStorage);
  const cards = createAgentTipCards({ host, counters, getContext, openAgent: options.openAgent });
  const spaces = mountStore('contextual-guidance-root', { isShown: false }, ({ isShown }) =>
    isShown ? <SpacesGuidanceCard onTry={trySpaces} onDismiss={dismissSpaces} /> : null,
  );
  const ending = new AbortController();
  let lastActivity = Date.now();
  /**
   * The page on which the person has typed. The introduction of Ask takes the keyboard from a page, so it
   * waits for another.
   */
  let typedOn = '';
  let isEvaluating = false;
  let settling: ReturnType<typeof setTimeout> | undefined;
  /**
   * Until when to look again and again. What is under way may change for some time what a look sees. After it
   * only a tip that may still come is looked for.
   */
  let restlessUntil = 0;
  let nextLook: ReturnType<typeof setTimeout> | undefined;

  function evaluate(): void {
    if (isEvaluating || ending.signal.aborted) return;
    isEvaluating = true;
    const context = getContext();
    const moment = {
      ...context,
      askEligible: context.askEligible && typedOn !== keyOf(context),
      blocked: context.blocked || document.hidden,
      lastActivity,
      eligibleAgentTips: cards.eligibleOn(context),
    };
    show(counters.evaluate(moment));
    isEvaluating = false;
    clearTimeout(nextLook);
    nextLook = undefined;
    if (document.hidden || (Date.now() > restlessUntil && !counters.isPending(moment))) return;
    nextLook = setTimeout(evaluate, LOOK_MS);
  }

  function keepLooking(): void {
    restlessUntil = Date.now() + DWELL_MS;
    nextLook ??= setTimeout(evaluate, LOOK_MS);
  }

  /**
   * Looks soon whether a hint is due. The page stands still while that reads preferences from the host, so a burst of
   * changes gets only one look.
   */
  function evaluateSoon(): void {
    keepLooking();
    settling ??= setTimeout(() => {
      settling = undefined;
      evaluate();
    }, SETTLE_MS);
  }

  function show(tip: TipId | null): void {
    feature('browserAskControl').setGuidanceAllowed(tip === 'ask');
    feature('voiceDiscovery').setGuidanceAllowed(tip === 'voice');
    spaces.patch({ isShown: tip === 'spaces' });
    void cards.present(tip);
  }

  function markUsed(tip: TipId): void {
    counters.markUsed(tip);
    evaluate();
  }

  function trySpaces(): void {
    markUsed('spaces');
    options.openSpaces();
  }

  function dismissSpaces(): void {
    counters.dismiss('spaces');
    evaluate();
  }

  const noteActivity = () => {
    lastActivity = Date.now();
    keepLooking();
  };
  for (const type of ['pointerdown', 'keydown'])
    window.addEventListener(type, noteActivity, { capture: true, signal: ending.signal });
  document.addEventListener('visibilitychange', evaluateSoon, { signal: ending.signal });
  const stops = [
    options.subscribe(evaluateSoon),
    host.onBrowserInteraction?.(async ({ pageId, feature: offered, opened }) => {
      // Its card would say how to open it, and lie above it.
      if (opened) markUsed('writing-tip');
      const context = getContext();
      if (pageId !== context.pageId) return;
      noteActivity();
      if (!offered) {
        typedOn = keyOf(context);
        return;
      }
      await cards.signal(offered, pageId);
      evaluate();
    }),
    host.onCookieToastAction?.((action) => {
      cards.act(action);
      evaluate();
    }),
    host.onUiPreferenceChanged?.(({ key }) => {
      if (key === 'contextualGuidanceState') evaluate();
    }),
  ];
  keepLooking();
  evaluate();

  return Object.freeze<ContextualGuidance>({
    markUsed,
    dispose() {
      ending.abort();
      clearTimeout(nextLook);
      clearTimeout(settling);
      for (const stop of stops) stop?.();
      cards.dispose();
      spaces.patch({ isShown: false });
    },
  });
}

function SpacesGuidanceCard(props: { readonly onTry: () => void; readonly onDismiss: () => void }) {
  return (
    <aside className="ui-card guidance-card" aria-label="Organize tabs with Spaces">
      <div>
        <h2>Working on different things?</h2>
        <p>Keep related tabs and apps together in Spaces. Each Space keeps its own set ready to return to.</p>
      </div>
      <div className="ui-actions">
        <Button variant="quiet" size="compact" onClick={props.onDismiss}>
          Not now
        </Button>
        <Button size="compact" onClick={props.onTry}>
          Try Spaces
        </Button>
      </div>
    </aside>
  );
}
