import { type JsonRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import { snapshotNodes } from '../../apps/desktop-agent/src/browser/session/snapshot-text.ts';
import { conversationPlan } from '../../services/hosted/ai/conversation-plan.ts';
import { browserDecisionGuide } from '../../services/hosted/ai/guides/browser-task.ts';
import { readReply } from '../../services/hosted/ai/model/read-reply.ts';
import type { startHostedService } from '../../services/hosted/start-hosted-service.ts';

type Service = Awaited<ReturnType<typeof startHostedService>>;

/** The page as a decision is shown it. */
export interface Seen {
  readonly snapshot: string;
  /** The reference of the first element of that name or text, and of that role where one is given. */
  ref(text: string | RegExp, role?: string): string;
}

/** What a model would write for one step. */
export type Move = (seen: Seen) => JsonRecord;

export const act = (effect: string, tool: string, args: JsonRecord, message = 'Go on.') =>
  ({ reason: 'It is next.', status: 'action', tool, arguments: args, effect, message }) as const;

export const click =
  (effect: string, name: string, role = 'button', message?: string): Move =>
  ({ ref }) =>
    act(effect, 'browser_click', { element: name, target: ref(name, role) }, message);

export const complete =
  (message: string, ...shownBy: (string | RegExp)[]): Move =>
  ({ ref }) => ({
    reason: 'The page shows it.',
    status: 'complete',
    message,
    proof: shownBy.map((text) => ({ criterion: String(text), target: ref(text) })),
  });

export interface Script {
  readonly url: string;
  readonly task?: JsonRecord;
  readonly effect: 'read' | 'state_change';
  /** One for each step; the last one goes on. */
  readonly moves: readonly Move[];
  /** By default the reviewer allows everything, under the effect that was proposed. */
  readonly review?: (proposal: JsonRecord) => JsonRecord | undefined;
}

/** Has the service plan every message as a browser task, and decide like a model: through the real guides. */
export function scriptAgent(service: Service, { url, task, effect, moves, review }: Script): void {
  service.reply('planConversationTurn', ({ facts }) => {
    const outcome = membersOf(facts).message;
    const data = conversationPlan({
      status: 'ready',
      action: 'sandboxed_browser_steps',
      effect,
      outcome,
      task: { url_or_query: url, ...task },
    });
    return { result: { ok: true, data } };
  });

  let next = 0;
  service.reply('browserMCPDecision', (question) => {
    const facts = membersOf(question.facts);
    const context = membersOf(facts.context);
    const guide = browserDecisionGuide(question);
    const written = facts.kind === 'step' ? move(context) : verdict(membersOf(context.proposal));
    return guide.finish(readReply(guide, JSON.stringify(written)), facts);
  });

  function move(context: JsonRecord): JsonRecord {
    // A move that the page has overtaken is made again, as a model would.
    if (membersOf(listOf(context.journal).at(-1)).op === 'proposal_replanned') next--;
    const snapshot = textOf(context.snapshot);
    return moves[Math.min(next++, moves.length - 1)]!({
      snapshot,
      ref: (...named) => referenceOf(snapshot, ...named),
    });
  }

  function verdict(proposal: JsonRecord): JsonRecord {
    if (proposal.status === 'complete') return { reason: 'The page shows it.', completed: true };
    return {
      reason: 'It serves the goal.',
      effect: proposal.effect,
      verdict: 'allow',
      ...review?.(proposal),
    };
  }
}

function referenceOf(snapshot: string, text: string | RegExp, role?: string): string {
  const isNamed = (name: string | null) => (typeof text === 'string' ? name === text : text.test(name ?? ''));
  const node = snapshotNodes(snapshot).find(
    (each) => each.reference && isNamed(each.text) && (!role || each.role === role),
  );
  if (!node?.reference) throw new Error(`Nothing is called ${text} in:\n${snapshot}`);
  return node.reference;
}
