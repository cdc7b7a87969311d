// What happens between a press in the panel and the changed text.
import { isIntegerWithin, isRecord, type JsonRecord } from '#shared/checks.ts';
import { oneOf, optional, record, text } from '#shared/shapes.ts';
import {
  type ClipboardNote,
  SCOPE_CHOICES,
  SCOPE_MODES,
  type ScopeMode,
  type WritingFieldMetadata,
} from '#shared/writing/editor.ts';
import type { WritingRunResult, WritingRunSpec } from '#shared/writing/panel.ts';
import { WRITING_REWRITE_MAX_INPUT_CHARS } from '#shared/writing/rewrite-facts.ts';
import { isInsertAction } from '#shared/writing/rewrite-result.ts';
import type { InputGate } from '../contract.ts';
import type { WritingRewrite } from '../policy/rewrite-service.ts';
import type { WritingPolicy } from '../policy/writing-policy.ts';
import { senderOf, type WritingPanelSession } from './session.ts';

const LONGEST_REASON = 24;

const extra = optional(text(WRITING_REWRITE_MAX_INPUT_CHARS));
/** Whether the action takes these extras is for the rewrite service to say. */
export const isRunSpec = record({
  action: text(32),
  choice: oneOf(...SCOPE_CHOICES),
  brief: extra,
  instruction: extra,
  language: extra,
  perspective: extra,
  tone: extra,
  length: extra,
});

export interface RunParts {
  readonly policy: Pick<WritingPolicy, 'stillCurrent'>;
  readonly inputGate: Pick<InputGate, 'consume'>;
  readonly rewrite: Pick<WritingRewrite, 'handle'>;
  readonly panelViewId: () => number | undefined;
  readonly isCurrent: (session: WritingPanelSession) => boolean;
}

/**
 * Has the text of a session rewritten, unless that is running already. Every wait ends with the question whether the
 * panel is still open for it.
 */
export async function runRewrite(
  session: WritingPanelSession,
  spec: WritingRunSpec,
  parts: RunParts,
): Promise<WritingRunResult> {
  const { adapter } = session;
  const actorId = parts.panelViewId();
  const context = { current: () => parts.isCurrent(session) };
  const gone = { status: 'refused', reason: 'gone' } as const;

  // One press, one request.
  if (actorId === undefined || !parts.inputGate.consume(actorId)) return denied('no_user_action');
  if (!parts.policy.stillCurrent(session.opened, senderOf(session))) return denied('context_changed');

  const { choice, brief, ...wanted } = spec;
  const kind = brief === undefined ? (isInsertAction(spec.action) ? 'insert' : 'replace') : 'brief';
  const capture = await adapter.command(session, { type: 'capture', choice, kind }, context);
  if (!context.current()) return gone;
  const { id: captureId, text: captured, field } = capture;
  if (
    capture.ok !== true ||
    typeof captureId !== 'string' ||
    typeof captured !== 'string' ||
    !isRecord(field)
  )
    return { status: 'refused', ...refusalOf(capture) };

  const source = brief ?? captured;
  if (!source.trim()) return { status: 'refused', reason: 'empty' };
  if (source.length > WRITING_REWRITE_MAX_INPUT_CHARS) return { status: 'refused', reason: 'too_long' };

  const room = isIntegerWithin(capture.room, 1, Number.MAX_SAFE_INTEGER) && { room: capture.room };
  const judged = adapter.field ?? (field as WritingFieldMetadata);
  const outcome = await parts.rewrite.handle(
    senderOf(session),
    { ...wanted, ...room, editorId: session.editorId, field: judged, text: source },
    { actorId, userActionAdmitted: true },
  );
  if (!context.current()) return gone;
  if (outcome.status !== 'ok') return outcome;

  const { subject } = outcome;
  if (kind === 'replace' && outcome.unchanged && subject === undefined)
    return { status: 'same', mode: modeOf(capture.mode) };
  session.applied = adapter.command(
    session,
    { type: 'apply', captureId, text: outcome.rewrite, ...(subject !== undefined && { subject }) },
    context,
  );
  const applied = await session.applied;
  if (!context.current()) return gone;
  if (applied.ok !== true) return { status: 'error', ...refusalOf(applied) };
  // Whoever asked for something by an instruction, such as numbers in place of bullets, didn't get it.
  if (applied.isUnchanged === true)
    return spec.instruction === undefined
      ? { status: 'same', mode: modeOf(applied.mode) }
      : { status: 'error', reason: 'unsafe' };
  return {
    status: 'done',
    mode: modeOf(applied.mode),
    insert: applied.insert === true,
    words: Number.isInteger(applied.words) ? Number(applied.words) : null,
    ...(applied.formatsLost === true && { formatsLost: true }),
    ...clipboardNote(applied),
  };
}

const denied = (reason: string) => ({ status: 'denied', reason }) as const;

function modeOf(value: unknown): ScopeMode {
  return SCOPE_MODES.find((mode) => mode === value) ?? 'draft';
}

/** What an editor's refusal tells the panel's page. */
export function refusalOf(answer: JsonRecord): { reason: string; clipboard?: ClipboardNote } {
  const { reason } = answer;
  const told = typeof reason === 'string' ? reason.slice(0, LONGEST_REASON) : '';
  return { reason: told || 'failed', ...clipboardNote(answer) };
}

export function clipboardNote({ clipboard }: JsonRecord): { clipboard?: ClipboardNote } {
  return clipboard === 'not_restored' || clipboard === 'partial' ? { clipboard } : {};
}
