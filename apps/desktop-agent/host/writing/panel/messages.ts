// The first check of everything that pages say to the writing assistant. What doesn't fit exactly is refused, never
// trimmed.
import { isNumberWithin, matches } from '#shared/checks.ts';
import { both, flag, having, oneOf, optional, record, type Shape, text, whole } from '#shared/shapes.ts';
import type {
  DictateRequest,
  EditorReport,
  FieldCheckAnswer,
  FieldCheckRequest,
  OpenComposerRequest,
  OpenEditorRequest,
  WritingFieldMetadata,
} from '#shared/writing/editor.ts';
import type { WritingPanelRequests } from '#shared/writing/panel.ts';
import { WRITING_PANEL_REQUESTS } from '#shared/writing/panel.ts';
import type { PageView, Sender } from '#shell/types/index.ts';
import { boundedIpcArgs } from '../../bridge/argument-bounds.ts';
import type { AuthorizedIpcRegistrar } from '../../bridge/authorized-ipc.ts';
import type { MainIpc } from '../../bridge/main-ipc.ts';
import { createSurfaceIpc } from '../../bridge/surface-ipc.ts';
import { type FieldToolsDictation, WRITING_PAGE_CHANNELS, type WritingEditorAdapter } from '../contract.ts';
import type { WritingPolicy } from '../policy/writing-policy.ts';
import { MAX_DICTATION_BASE64 } from './dictation.ts';
import type { WritingPanel } from './writing-panel.ts';

const FARTHEST = 1_000_000;

const word = optional(text(200));
const fact = optional(flag);
const validFieldMetadata: Shape = record({
  tag: word,
  type: word,
  autocomplete: word,
  inputMode: word,
  spellcheck: fact,
  readOnly: fact,
  disabled: fact,
  visible: fact,
  singleLine: fact,
  searchField: fact,
  hasCredentialSibling: fact,
  masked: fact,
  maxLength: optional(whole(1_000_000_000)),
} satisfies Record<keyof WritingFieldMetadata, Shape>);

const coordinate: Shape = (value) => isNumberWithin(value, -FARTHEST, FARTHEST);
const extent: Shape = (value) => isNumberWithin(value, 0, FARTHEST);
const isRect = record({ left: coordinate, top: coordinate, width: extent, height: extent });
const isVisibleRect = both(isRect, having({ width: (value) => value !== 0, height: (value) => value !== 0 }));
const isEditorId: Shape = (value) => matches(value, /^[\w-]{1,64}$/);

const isFieldCheck = record({ field: validFieldMetadata, selection: fact, focused: fact });
const isOpenRequest = record({ editorId: isEditorId, field: validFieldMetadata, rect: isRect, toggle: flag });
const isOpenComposerRequest = record({
  editorId: isEditorId,
  private: flag,
  rect: isRect,
  toggle: flag,
} satisfies Record<keyof OpenComposerRequest, Shape>);
const isDictateRequest = record({
  editorId: isEditorId,
  field: validFieldMetadata,
  rect: isVisibleRect,
} satisfies Record<keyof DictateRequest, Shape>);
const isReport = record({
  editorId: isEditorId,
  kind: oneOf('geometry', 'changed', 'closed'),
  rect: isRect,
} satisfies Record<keyof EditorReport, Shape>);

const REFUSED = Object.freeze({ ok: false });

/** What the profile in use has; there is none while no profile is open. */
export interface ActiveWriting {
  readonly policy: WritingPolicy;
  readonly panel: WritingPanel;
  /** A field that could be written in with AI has got the keyboard, or a selection. */
  readonly onOpportunity: (sender: Sender, field: WritingFieldMetadata) => void;
}

export interface MessageParts {
  readonly active: () => ActiveWriting | undefined;
  readonly pages: WritingEditorAdapter;
  readonly composers: WritingEditorAdapter;
  readonly dictation?: FieldToolsDictation | undefined;
}

/** Answers the script in websites. None of its messages can choose an action, supply a text or start a request. */
export function answerPages(
  authorizedIpc: AuthorizedIpcRegistrar,
  parts: MessageParts & { readonly isTab: (view: PageView) => boolean },
): void {
  const { active, pages } = parts;
  const ipc = createSurfaceIpc(authorizedIpc, ({ view }) => parts.isTab(view));

  ipc.handle(WRITING_PAGE_CHANNELS.check, (sender, request) => checkField(sender, request, active(), parts));
  ipc.handle(WRITING_PAGE_CHANNELS.open, (sender, request) =>
    isOpenRequest(request)
      ? (active()?.panel.open(sender, request as OpenEditorRequest) ?? REFUSED)
      : REFUSED,
  );
  ipc.handle(WRITING_PAGE_CHANNELS.report, (sender, report) =>
    isReport(report) ? (active()?.panel.fieldEvent(sender, report as EditorReport) ?? REFUSED) : REFUSED,
  );
  ipc.handle(WRITING_PAGE_CHANNELS.reply, (sender, reply) => pages.reply(sender, reply));
  ipc.handle(
    WRITING_PAGE_CHANNELS.dictationReply,
    (sender, reply) => parts.dictation?.reply(sender, reply) ?? REFUSED,
  );
  ipc.handle(WRITING_PAGE_CHANNELS.dictate, (sender, request) =>
    isDictateRequest(request)
      ? (parts.dictation?.open(sender, request as DictateRequest) ?? REFUSED)
      : REFUSED,
  );
}

function checkField(
  sender: Sender,
  request: unknown,
  active: ActiveWriting | undefined,
  { dictation }: MessageParts,
): FieldCheckAnswer {
  if (!active) return { allowed: false, reason: 'agent_unavailable', category: '' };
  if (!isFieldCheck(request)) return { allowed: false, reason: 'invalid_request', category: '' };
  const { field, selection, focused } = request as FieldCheckRequest;
  if (selection || focused) active.onOpportunity(sender, field);
  const decision = active.policy.checkField(sender, field);
  if (focused && decision.allowed && decision.aiWrite === 'available') active.panel.prepare();
  // Dictation is offered for itself, also where AI Write is not.
  if (dictation?.available(sender, field) === true) {
    return { allowed: true, aiWrite: decision.allowed ? decision.aiWrite : 'unavailable', dictation: true };
  }
  if (decision.allowed) return { allowed: true, aiWrite: decision.aiWrite };
  return { allowed: false, reason: decision.reason, category: decision.category };
}

/** Answers the UI's own composers, which may say no more than a website may. */
export function answerComposers(mainIpc: MainIpc, { active, composers }: MessageParts): void {
  const isOwnPage = ({ view, frame }: Sender) => view === view.window.page && frame === view.mainFrame;

  mainIpc.handleForCaller('orvan-writing:composer-open', (sender, request) =>
    isOwnPage(sender) && isOpenComposerRequest(request)
      ? (active()?.panel.openComposer(sender, request as OpenComposerRequest) ?? REFUSED)
      : REFUSED,
  );
  mainIpc.handleForCaller('orvan-writing:composer-report', (sender, report) =>
    isReport(report) ? (active()?.panel.fieldEvent(sender, report) ?? REFUSED) : REFUSED,
  );
  mainIpc.handleForCaller('orvan-writing:composer-reply', (sender, reply) =>
    isOwnPage(sender) ? composers.reply(sender, reply) : REFUSED,
  );
}

/** Answers the panel's own page: here alone a request begins. */
export function answerPanel(
  authorizedIpc: AuthorizedIpcRegistrar,
  parts: Pick<MessageParts, 'active'> & { readonly isPanelSender: (sender: Sender) => boolean },
): void {
  const ipc = createSurfaceIpc(authorizedIpc, parts.isPanelSender);
  const unavailable = { ...REFUSED, reason: 'unavailable' };
  const withoutProfile: Partial<Record<keyof WritingPanelRequests, object>> = {
    run: { status: 'denied', reason: 'agent_unavailable' },
    dictateStart: unavailable,
    dictateFinish: unavailable,
  };
  for (const name of Object.keys(WRITING_PANEL_REQUESTS) as (keyof WritingPanelRequests)[]) {
    const limits = name === 'dictateFinish' ? { maximumStringLength: MAX_DICTATION_BASE64 } : {};
    ipc.handle(
      WRITING_PANEL_REQUESTS[name],
      (_, request) => parts.active()?.panel.requests[name](request) ?? withoutProfile[name] ?? REFUSED,
      { validate: (args) => boundedIpcArgs(args, limits) },
    );
  }
}
