// Sends one text to be rewritten, when the person really asked for it, and judges what comes back.
import { isRecord, membersOf, type Unread, withoutAbsent } from '#shared/checks.ts';
import type { RouteAt, RouteResult } from '#shared/contracts/routes.ts';
import type { WritingFieldMetadata } from '#shared/writing/editor.ts';
import type { RewriteFailure } from '#shared/writing/panel.ts';
import { validWritingRewriteFacts, type WritingRewriteFacts } from '#shared/writing/rewrite-facts.ts';
import { checkWritingRewriteResult, composeWritingInsertion } from '#shared/writing/rewrite-result.ts';
import type { InputGate, WritingSender } from '../contract.ts';
import { screenTextForSecrets } from './secret-screen.ts';
import type { WritingPolicy } from './writing-policy.ts';
import type { WritingSettings } from './writing-settings.ts';

const LONGEST_WAIT_SECONDS = 86_400;

/** `action` and its extras come from the panel's page; the facts are checked as a whole. */
export interface WritingRewriteInput extends Omit<WritingRewriteFacts, 'locale'> {
  readonly editorId: string;
  readonly field: WritingFieldMetadata;
}

export type WritingRewriteOutcome =
  | {
      readonly status: 'ok';
      readonly mode: 'replace' | 'insert';
      /** Exactly what to put in. */
      readonly rewrite: string;
      readonly unchanged: boolean;
      readonly subject?: string;
    }
  | { readonly status: 'denied'; readonly reason: string; readonly category: string }
  | { readonly status: 'setup_required'; readonly reason: string }
  | RewriteFailure;

export interface WritingRewrite {
  /** `actorId`: the view that the person acted in. `userActionAdmitted`: their press was already spent on this. */
  handle(
    sender: WritingSender,
    input: WritingRewriteInput,
    options?: { readonly actorId?: number | undefined; readonly userActionAdmitted?: boolean },
  ): Promise<WritingRewriteOutcome>;
  /** The view's document or panel is another one now: an answer that is still on its way is stale. */
  dropOwner(viewId: number): void;
  forget(viewId: number): void;
  dispose(): void;
}

export function createWritingRewrite(parts: {
  readonly policy: Pick<
    WritingPolicy,
    'issueGrantForSender' | 'authorizeRewrite' | 'revokeGrantsFor' | 'stillCurrent'
  >;
  readonly settings: Pick<WritingSettings, 'get'>;
  readonly inputGate: Pick<InputGate, 'recent'>;
  /** The runtime's whole reply; null when there is none. Nothing of it may be logged. */
  readonly request: (facts: WritingRewriteFacts, signal: AbortSignal) => Promise<unknown>;
}): WritingRewrite {
  const { policy, settings, inputGate, request } = parts;
  /** The request under way for each view. */
  const inFlight = new Map<number, AbortController>();
  const epochs = new Map<number, number>();
  const epochOf = (viewId: number) => epochs.get(viewId) ?? 0;

  const handle: WritingRewrite['handle'] = async (sender, input, options = {}) => {
    const { editorId, field, ...given } = input;
    const facts = withoutAbsent(given);
    if (!validWritingRewriteFacts(facts)) return { status: 'invalid_request' };
    const viewId = sender.view.id;
    if (!options.userActionAdmitted && !inputGate.recent(options.actorId ?? viewId)) {
      return denied('no_user_action');
    }
    if (inFlight.has(viewId)) return { status: 'busy' };
    const grant = policy.issueGrantForSender(sender, editorId);
    if (!grant) return denied('grant_unavailable');
    const decision = policy.authorizeRewrite(sender, { field, text: facts.text, editorId, grant });
    if (!decision.allowed) {
      policy.revokeGrantsFor(viewId);
      const { reason, category } = decision;
      return reason === 'ai_write_disabled' ? { status: 'setup_required', reason } : denied(reason, category);
    }
    if (screenTextForSecrets(facts.instruction).sensitive) return denied('secret_material');

    const token = new AbortController();
    const epoch = epochOf(viewId);
    inFlight.set(viewId, token);
    const wanted = { ...facts, locale: settings.get().languageVariant };
    const answer = await request(wanted, token.signal).catch(() => null);
    if (inFlight.get(viewId) === token) inFlight.delete(viewId);
    const isStale =
      epoch !== epochOf(viewId) || sender.view.state.closed || !policy.stillCurrent(decision, sender);
    return isStale ? { status: 'stale' } : outcomeOf(facts, answer);
  };

  return Object.freeze({
    handle,
    dropOwner(viewId) {
      epochs.set(viewId, epochOf(viewId) + 1);
      inFlight.get(viewId)?.abort();
      inFlight.delete(viewId);
    },
    forget(viewId) {
      epochs.delete(viewId);
      inFlight.delete(viewId);
    },
    dispose() {
      epochs.clear();
      inFlight.clear();
    },
  } satisfies WritingRewrite);
}

function denied(reason: string, category = ''): WritingRewriteOutcome {
  return { status: 'denied', reason, category };
}

function outcomeOf(facts: WritingRewriteFacts, answer: unknown): WritingRewriteOutcome {
  const { ok, result } = membersOf(answer as Unread<RouteResult<RouteAt<'POST', '/api/writing/rewrite'>>>);
  if (ok !== true || !isRecord(result)) return { status: 'unavailable' };
  const { ok: isRewritten, failure, data } = membersOf(result);
  if (isRewritten !== true) return failureOf(failure);

  const { text, subject } = membersOf(data);
  const written = subject === undefined || subject === null ? { text } : { text, subject };
  const checked = checkWritingRewriteResult(facts.text, facts.action, written, facts);
  // What may not go out may not come in, either.
  if (!checked.ok || screenTextForSecrets(checked.text).sensitive) return { status: 'invalid_response' };
  const { mode, unchanged } = checked;
  if (mode === 'insert') {
    const rewrite = composeWritingInsertion(facts.action, facts.text, checked.text);
    return { status: 'ok', mode, rewrite, unchanged };
  }
  const isSubjectSafe = checked.subject !== undefined && !screenTextForSecrets(checked.subject).sensitive;
  return {
    status: 'ok',
    mode,
    rewrite: checked.text,
    unchanged,
    ...(isSubjectSafe && { subject: checked.subject }),
  };
}

function failureOf(failure: unknown): WritingRewriteOutcome {
  if (failure === undefined || failure === null) return { status: 'invalid_response' };
  const { kind, scope, retryAfterSeconds } = membersOf(failure);
  if (kind === 'unauthorized') return { status: 'sign_in_required' };
  if (kind !== 'quota') return { status: 'unavailable' };
  const wait = Number(retryAfterSeconds);
  return {
    status: 'quota',
    scope: scope === 'daily' || scope === 'burst' ? scope : 'service',
    ...(wait > 0 && { retryAfterSeconds: Math.min(Math.ceil(wait), LONGEST_WAIT_SECONDS) }),
  };
}
