// Changes a Google Doc in its own editor: the change is planned and shown first, and read back afterwards.

import type { Page } from 'playwright-core';
import type { IllustratedText } from '#shared/ai/facts/told.ts';
import type { BrowserPlanStep } from '#shared/browser/plan.ts';
import { textOf } from '#shared/checks.ts';
import { googleDocumentId } from '#shared/integrations/google-docs-url.ts';
import type { ActionId } from '#shared/turns/action-definitions.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { PlannedTask } from '#shared/turns/plan.ts';
import type { ApprovalPreview } from '#shared/turns/proposal.ts';
import { type RunPlanStep, type StepDone, StepRefused, type StepStage } from '../../browser/contract.ts';
import type { HostedAI } from '../../hosted/ai/hosted-ai.ts';
import type { ActionRequest } from '../../turns/executors/action-executor.ts';
import { shortDigest } from '../../turns/permissions/permission-key.ts';
import { GOOGLE } from '../google/addresses.ts';
import {
  type DocumentEdit,
  googleDocComparableText,
  googleDocSourceEdits,
  planReviewableGoogleDocEdits,
  textAfter,
} from './doc-edits.ts';
import { type ClipboardAction, showsDocument, useOwnClipboard } from './editor.in-page.ts';
import {
  exportGoogleDocText,
  focusGoogleDocEditor,
  LONGEST_DOCUMENT,
  readGoogleDocText,
} from './page-exports.ts';
import { documentRefusal, readRichExport, waitForEditor } from './read-doc.ts';

type AI = Pick<HostedAI, 'planGoogleDocEdits' | 'generateImageWithAI'>;

/** What the user was shown for a step. It stays on the device, and no plan from outside has any. */
interface Reviewed {
  readonly documentId: string;
  readonly apply: (stage: DocumentStage) => Promise<string>;
}

interface DocumentStage extends StepStage {
  readonly documentId: string;
}

type PastedContent = Pick<ClipboardAction, 'texts' | 'png'>;

const reviewed = new WeakMap<BrowserPlanStep, Reviewed>();

const INPUT = { timeout: 5000 };
const VERIFICATION = { reads: 8, everyMs: 750 };
const REPAIR =
  'Your last edits were invalid. They are made one after another: find_text must stand letter by letter in what the earlier ones leave, and replace_text works within one line. Where find_text stands more than once, only its first place is changed: give more of the words in the line that is meant, without the mark of a list.';
const PROPOSED =
  'These edits were shown to the person, and have not been made. Give them again, with only that changed which the instruction changes in them, and a longer find_text where it now stands more than once:';
const KEYS =
  process.platform === 'darwin'
    ? {
        append_text: 'Meta+ArrowDown',
        prepend_text: 'Meta+ArrowUp',
        replace_document: 'Meta+a',
        replace_text: 'Meta+Shift+h',
      }
    : {
        append_text: 'Control+End',
        prepend_text: 'Control+Home',
        replace_document: 'Control+a',
        replace_text: 'Control+h',
      };

/** The action `edit_google_doc`, up to the user's approval. */
export async function proposeEdits(
  page: Page,
  { action, parameters }: ActionRequest,
  ai: AI,
): Promise<TaskExecution> {
  const opened = page.url();
  await waitForEditor(page);
  // Only the export proves what the document holds, before and after.
  const before = await exportGoogleDocText(page);
  if (before === null) return documentRefusal('document_read_unavailable');
  const documentTitle = await page.title();
  const documentText = before.slice(0, LONGEST_DOCUMENT);
  const { description, source, editType, proposedEdits } = parameters;
  const { edits, written, summary, error } = editType
    ? googleDocSourceEdits(editType, source, description)
    : await planReviewableGoogleDocEdits(documentText, (isRepair) => {
        const proposed = proposedEdits ? `${PROPOSED} ${JSON.stringify(proposedEdits)}` : '';
        const instruction = [textOf(description), proposed, isRepair && REPAIR].filter(Boolean).join('\n\n');
        return ai.planGoogleDocEdits({ sourceMaterial: source, instruction, documentText, documentTitle });
      });
  const dropsUnread =
    before !== documentText && edits.some(({ edit_type }) => edit_type === 'replace_document');
  if (edits.length === 0 || dropsUnread) {
    const message = error || 'I could not prepare a valid edit for this document. Nothing was changed.';
    return { ok: false, action, reason: 'google_doc_edit_plan_invalid', message };
  }

  const preview = { kind: 'google_doc_edit', documentTitle, summary, edits } as const;
  const review = askForApproval(
    addressNow(page, opened),
    action,
    'google_doc_edit',
    `Edit “${documentTitle}”`,
    preview,
    async (stage) => {
      if ((await exportGoogleDocText(stage.page)) !== before) {
        if (!isOpen(stage)) throw notOpen();
        const message =
          'The document changed after your review. Ask for the edit again. Nothing was changed.';
        throw new StepRefused('google_doc_changed', message);
      }
      await applyEdits(stage, edits, before);
      return `Updated “${documentTitle}”.`;
    },
  );
  const task = parameters as PlannedTask;
  return written ? { ...review, pendingTask: { ...task, proposedEdits: written } } : review;
}

/** The action `generate_google_doc_image`, up to the user's approval. */
export async function proposeImage(
  page: Page,
  { action, parameters }: ActionRequest,
  ai: AI,
): Promise<TaskExecution> {
  const opened = page.url();
  await waitForEditor(page);
  const title = (await page.title()).slice(0, 500);
  const instruction = textOf(parameters.description).slice(0, 12_000);
  const text = (await readGoogleDocText(page, { allowClipboard: false })).slice(0, 24_000);
  const image = await ai.generateImageWithAI({
    document: { instruction, title, text } satisfies IllustratedText,
    sourceMaterial: parameters.source,
  });
  if (image.ok !== true) {
    const message = textOf(image.error) || 'The image could not be generated. Nothing was changed.';
    return { ok: false, action, reason: 'image_generation_unavailable', message };
  }

  const png = textOf(image.imageBase64);
  const preview = {
    kind: 'generated_image',
    documentTitle: title,
    dataUrl: `data:image/png;base64,${png}`,
  } as const;
  return askForApproval(
    addressNow(page, opened),
    action,
    'google_doc_insert_image',
    `Insert the image into “${title}”`,
    preview,
    async (stage) => {
      const count = async () => (await readRichExport(stage.page)).images.length;
      const before = await count();
      await placeCaret(stage, KEYS.append_text);
      await paste(stage, { png });
      await verify(stage, async () => (await count()) > before);
      return `Inserted the image at the end of “${title}”.`;
    },
  );
}

/**
 * The document's address as the page has it now. The editor adds to that. Whoever has gone elsewhere
 * meanwhile is asked about the document all the same.
 */
function addressNow(page: Page, opened: string): string {
  const now = page.url();
  return googleDocumentId(now) === googleDocumentId(opened) ? now : opened;
}

function askForApproval(
  url: string,
  action: ActionId,
  op: string,
  goal: string,
  approvalPreview: ApprovalPreview,
  apply: Reviewed['apply'],
): TaskExecution {
  const step = { op, effect: 'submit', purpose: goal };
  reviewed.set(step, { documentId: textOf(googleDocumentId(url)), apply });
  const scope = shortDigest(JSON.stringify([url, approvalPreview]));
  return {
    ok: false,
    action,
    url,
    reason: 'permission_required',
    needsUserInput: true,
    approvalPreview,
    message: 'Review the proposed change before approving. The document has not been changed.',
    permission: { action, risk: 'sensitive_state_change', domain: GOOGLE.docsHost, scope, label: goal },
    subject: { what: goal, where: 'Google Docs', toWhom: [] },
    sandboxPlan: { ok: true, data: { action, goal, page_url: url, risk: 'state_change', steps: [step] } },
  };
}

export const applyReviewedChange: RunPlanStep = async (step, stage) => {
  const change = reviewed.get(step);
  reviewed.delete(step);
  if (!change || !isOpen({ ...stage, documentId: change.documentId })) throw notOpen();
  await waitForEditor(stage.page);
  return { confirmed: await change.apply({ ...stage, documentId: change.documentId }) } satisfies StepDone;
};

const isOpen = ({ page, documentId }: DocumentStage) => googleDocumentId(page.url()) === documentId;

/**
 * The refusal when the document isn't open any more. Whoever asked again at once would mean the one that is
 * open instead.
 */
const notOpen = () =>
  new StepRefused('google_doc_required', 'Open the reviewed Google Doc and ask again. Nothing was changed.', {
    retryable: false,
  });

/**
 * Fails when the tab shows another document. After the first change that no longer ends as if nothing had
 * been done.
 */
async function requireDocument({ page, documentId }: DocumentStage, isFirst: boolean): Promise<void> {
  if (await page.evaluate(showsDocument, documentId).catch(() => false)) return;
  throw isFirst ? notOpen() : new Error('The tab shows another document.');
}

async function placeCaret(stage: DocumentStage, key: string, isFirst = true): Promise<void> {
  const { page } = stage;
  const failure = await focusGoogleDocEditor(page)
    .then(() => page.keyboard.press(key))
    .catch((error: Error) => error);
  await requireDocument(stage, isFirst);
  if (failure && isFirst) {
    throw new StepRefused(
      'google_doc_not_editable',
      'The editable Google Docs canvas is not available. Nothing was changed.',
    );
  }
  if (failure) throw failure;
}

/** Makes the edits. Each is read back before the next begins. */
async function applyEdits(
  stage: DocumentStage,
  edits: readonly DocumentEdit[],
  documentText: string,
): Promise<void> {
  const { page } = stage;
  let text = documentText;
  for (const [index, edit] of edits.entries()) {
    const { edit_type, replacement_text, replacement_html } = edit;
    // A search begins at the caret, so the first occurrence is the first from the top.
    await placeCaret(stage, KEYS[edit_type === 'replace_text' ? 'prepend_text' : edit_type], index === 0);
    if (edit_type === 'replace_text') await replaceText(stage, edit, index === 0);
    else {
      if (edit_type === 'append_text' && text) await page.keyboard.press('Enter');
      if (edit_type === 'prepend_text' && text)
        for (const key of ['Enter', KEYS.prepend_text]) await page.keyboard.press(key);
      await paste(stage, {
        texts: { 'text/html': textOf(replacement_html), 'text/plain': replacement_text },
      });
    }
    const expected = googleDocComparableText(textAfter(edit, text));
    await verify(stage, async () => {
      text = (await exportGoogleDocText(page, 2000)) ?? text;
      return googleDocComparableText(text) === expected;
    });
  }
}

async function replaceText(
  stage: DocumentStage,
  { find_text, replacement_text, replace_all }: DocumentEdit,
  isFirst: boolean,
): Promise<void> {
  const { page } = stage;
  await page.keyboard.press(KEYS.replace_text);
  const dialog = page.getByRole('dialog').filter({ visible: true }).last();
  await dialog.getByRole('checkbox', { name: 'Match case' }).check(INPUT);
  await dialog.getByRole('textbox').nth(0).fill(textOf(find_text), INPUT);
  await dialog.getByRole('textbox').nth(1).fill(replacement_text, INPUT);
  await requireDocument(stage, isFirst);
  await dialog
    .getByRole('button', { name: replace_all ? 'Replace all' : 'Replace', exact: true })
    .click(INPUT);
  await page.keyboard.press('Escape');
}

async function paste({ page, documentId }: DocumentStage, content: PastedContent): Promise<void> {
  await page.evaluate(useOwnClipboard, { type: 'paste', documentId, ...content } as const);
}

/**
 * Waits until the document shows the change. It only reads, and never writes again: the editor saves a moment
 * after the input.
 */
async function verify({ page, renew }: StepStage, showsChange: () => Promise<boolean>): Promise<void> {
  for (let read = 1; !(await showsChange()); read++) {
    if (read === VERIFICATION.reads) throw new Error('The document does not show the change.');
    renew();
    await page.waitForTimeout(VERIFICATION.everyMs);
  }
}
