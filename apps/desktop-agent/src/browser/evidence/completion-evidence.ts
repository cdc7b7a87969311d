import type { ElementHandle, JSHandle, Page } from 'playwright-core';

import { sha256 } from '#common/sha256.ts';
import { isSecretField } from '#shared/browser/sensitive-fields.ts';
import type { CompletionEvidenceItem, EvidenceRequestItem } from '#shared/browser/task.ts';
import { withHelper } from '#shared/browser/with-helper.ts';
import { errorCode } from '#shared/coded-error.ts';
import { parseWebUrl } from '#shared/web/web-url.ts';
import { raceRequestCancellation, throwIfRequestCancelled } from '../../execution/request-cancellation.ts';
import { captureBrowserViewport } from '../native/viewport-capture.ts';
import { pictureForModel } from '../pictures/picture-for-model.ts';
import { ELEMENT_TIMEOUT_MS, releaseHandles } from '../targets/handles.ts';
import * as inPage from './completion-evidence.in-page.ts';
import {
  type EvidenceRules,
  type EvidenceStage,
  evidenceFailure,
  isEvidenceFailure,
} from './completion-request.ts';

/** A picture as a data URL, under the name by which a decision's facts refer to it. */
export interface NamedImage {
  readonly id: string;
  readonly image: string;
}

export interface CompletionEvidence {
  readonly evidence: CompletionEvidenceItem[];
  readonly images: NamedImage[];
}

export interface EvidenceOptions extends EvidenceRules {
  readonly observationId: number;
  /** Fails while the page shows sign-in or payment fields. */
  readonly assertUnprotected: () => Promise<unknown>;
  readonly signal?: AbortSignal | null;
}

interface Collection extends EvidenceOptions, CompletionEvidence {
  readonly page: Page;
  readonly url: string;
  readonly document: Promise<JSHandle<Document>>;
  stage: EvidenceStage;
}

/**
 * The most that the pictures may take together. It leaves room in a decision for the page's text, its tools
 * and the viewport.
 */
const LARGEST_IMAGES = 4 * 1024 * 1024;

/**
 * Gathers from the live page what the named elements show: each is scrolled into view, found to be drawn and
 * uncovered, captured, and found unchanged. The first that fails ends it with an `EvidenceFailure`. No input is sent.
 */
export async function collectBrowserCompletionEvidence(
  page: Page,
  items: readonly EvidenceRequestItem[],
  options: EvidenceOptions,
): Promise<CompletionEvidence> {
  const { signal = null } = options;
  const document = page.evaluateHandle(inPage.currentDocument);
  // Its failure is met at the first check.
  document.catch(() => {});
  const all: Collection = {
    ...options,
    page,
    url: page.url(),
    document,
    stage: 'resolve_target',
    evidence: [],
    images: [],
  };
  let target: string | undefined;
  try {
    for (const item of items) {
      target = item.target;
      all.evidence.push(await raceRequestCancellation(signal, () => captureItem(all, item)));
    }
    return { evidence: all.evidence, images: all.images };
  } catch (error) {
    throwIfRequestCancelled(signal);
    const evidenceErrorType = (error as Error).name === 'TimeoutError' ? 'timeout' : 'protocol_error';
    const isExplained = errorCode(error) !== '' || page.isClosed();
    const failure = isExplained
      ? error
      : evidenceFailure('target_not_ready', { evidenceStage: all.stage, evidenceErrorType });
    if (isEvidenceFailure(failure)) failure.evidenceTarget = target;
    throw failure;
  } finally {
    document.then((handle) => handle.dispose()).catch(() => {});
  }
}

async function captureItem(all: Collection, item: EvidenceRequestItem): Promise<CompletionEvidenceItem> {
  all.stage = 'resolve_target';
  await checkDocument(all);
  if (item.target === 'page') return captureTitle(all, item);
  const locator = all.page.getByRef(item.target);
  if (!(await locator.isVisible())) throw evidenceFailure('target_not_rendered');
  const find = () => locator.elementHandle({ timeout: ELEMENT_TIMEOUT_MS });
  const element = await find();
  let again: ElementHandle | null = null;
  try {
    all.stage = 'reveal_target';
    await element.evaluate(inPage.revealElement);
    all.stage = 'inspect_target';
    await all.assertUnprotected();
    await checkDocument(all);
    again = await find();
    if (!(await element.evaluate(inPage.isSameElement, again))) throw evidenceFailure('target_changed');
    return await captureElement(all, item, element);
  } finally {
    await releaseHandles([element, again]);
  }
}

/** Fails when the page shows another document by now. A reload under the same address is one, too. */
async function checkDocument({ page, url, document, signal }: Collection): Promise<void> {
  throwIfRequestCancelled(signal ?? null);
  const noted = await document;
  const isSame = page.url() === url && (await noted.evaluate(inPage.isCurrentDocument).catch(() => false));
  if (page.isClosed()) throw new Error('The page was closed.');
  if (!isSame) throw evidenceFailure('document_changed');
}

async function captureTitle(all: Collection, item: EvidenceRequestItem): Promise<CompletionEvidenceItem> {
  const { page, url, observationId } = all;
  if (!all.pageEvidenceAllowed) throw evidenceFailure('invalid_evidence_request');
  const title = await page.title();
  await checkDocument(all);
  if (!title.trim() || !parseWebUrl(url) || title !== (await page.title()))
    throw evidenceFailure('unstable_capture');
  return { ...item, format: 'page', title, url, observationId };
}

async function captureElement(
  all: Collection,
  item: EvidenceRequestItem,
  element: ElementHandle<Element>,
): Promise<CompletionEvidenceItem> {
  const { page, url, observationId, domFirst } = all;
  const measure = () =>
    Promise.all([element.evaluate(withHelper(isSecretField, inPage.inspectElement)), element.boundingBox()]);
  const [[state, bounds], viewport] = await Promise.all([measure(), page.evaluate(inPage.viewportSize)]);
  if (!state.rendered || !bounds) throw evidenceFailure('target_not_rendered');
  const { x, y, width, height } = bounds;
  if (width > viewport.width || height > viewport.height)
    throw evidenceFailure('target_larger_than_viewport');
  if (!state.visible || x < 0 || y < 0 || x + width > viewport.width || y + height > viewport.height) {
    throw evidenceFailure('outside_viewport');
  }
  if (!state.unobstructed || !(await isExposed(element, state.points)))
    throw evidenceFailure('target_obscured');

  all.stage = 'capture_target';
  const isText =
    domFirst && item.format !== 'image' && !state.visual && (state.hasRenderedText || state.control);
  const capture = () => captureBrowserViewport(page, all.signal, { format: 'jpeg' });
  const picture = isText ? null : await pictureForModel(page, 'jpeg', capture);

  all.stage = 'verify_capture';
  await checkDocument(all);
  await all.assertUnprotected();
  const isStable = JSON.stringify(await measure()) === JSON.stringify([state, bounds]);
  if (!isStable || !(await isExposed(element, state.points))) throw evidenceFailure('unstable_capture');

  const seen = { ...item, text: state.text, url, observationId, bounds };
  if (picture) return { ...seen, ...(domFirst && { format: 'image' }), ...keepImage(all, picture) };
  const domHash = sha256(JSON.stringify(state));
  return { ...seen, format: 'dom', control: state.control, domHash, rendered: true, unobstructed: true };
}

/**
 * Whether an element can be seen through all frames around it. A frame cannot see what its parents draw over
 * it, so the points are carried outward through each of them.
 */
async function isExposed(element: ElementHandle, probed: readonly inPage.Point[]): Promise<boolean> {
  let points: readonly inPage.Point[] | null = probed;
  for (let frame = await element.ownerFrame(); points && frame?.parentFrame(); frame = frame.parentFrame()) {
    const owner = (await frame.frameElement()) as ElementHandle<Element>;
    points = await owner.evaluate(inPage.pointsInParent, points).finally(() => releaseHandles([owner]));
  }
  return points !== null;
}

/** Adds a picture to the evidence. The same one is sent once. Too many are refused, never dropped. */
function keepImage({ evidence, images }: Collection, picture: Buffer) {
  const screenshotHash = sha256(picture);
  const known = evidence.find((earlier) => earlier.screenshotHash === screenshotHash)?.imageId;
  if (known) return { screenshotHash, imageId: known };
  const imageId = `completion-${evidence.length + 1}`;
  const type = picture[0] === 0xff && picture[1] === 0xd8 ? 'jpeg' : 'png';
  images.push({ id: imageId, image: `data:image/${type};base64,${picture.toString('base64')}` });
  if (images.reduce((sum, { image }) => sum + image.length, 0) > LARGEST_IMAGES) {
    throw evidenceFailure('evidence_image_budget');
  }
  return { screenshotHash, imageId };
}
