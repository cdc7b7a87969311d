import type { ElementHandle, Page } from 'playwright-core';

import { sha256 } from '#common/sha256.ts';
import { withHelper } from '#shared/browser/with-helper.ts';
import { captureBrowserViewport } from '../native/viewport-capture.ts';
import { pictureForModel } from '../pictures/picture-for-model.ts';
import { indentationOf, parseSnapshotLine, snapshotNodes } from '../session/snapshot-text.ts';
import { ELEMENT_TIMEOUT_MS, releaseHandles } from '../targets/handles.ts';
import { isShown } from '../targets/shown.in-page.ts';
import { type CanvasBox, canvasAt, isElementShown, readRenderedPage } from './canvas.in-page.ts';

/** A canvas in the viewport as it looked at one observation. */
export interface CanvasSurface extends CanvasBox {
  readonly id: string;
  /** Valid until the next observation, which releases it. */
  readonly element: ElementHandle;
  /** A PNG, as a data URL. */
  readonly image: string;
  readonly hash: string;
}

export interface RenderedState {
  /** Without the text that nobody can see. */
  readonly snapshot: string;
  /** The largest first. */
  readonly surfaces: readonly CanvasSurface[];
  /** A PNG, as a data URL. */
  readonly viewport: string | null;
}

/** What a page really shows: a snapshot lists invisible text, and knows nothing of what is drawn. */
export async function renderedMCPState(
  page: Page,
  fullSnapshot: string,
  {
    captureViewport = false,
    signal,
  }: { readonly captureViewport?: boolean; readonly signal?: AbortSignal | null } = {},
): Promise<RenderedState> {
  const { hiddenTexts, visual, canvases } = await page.evaluate(withHelper(isShown, readRenderedPage));
  const snapshot = await withoutHiddenText(page, fullSnapshot, new Set(hiddenTexts));
  const hasContent = snapshotNodes(snapshot).some(
    ({ role, reference, text }) => text || (reference && role !== 'generic'),
  );
  const surfaces: CanvasSurface[] = [];
  try {
    for (const canvas of canvases) surfaces.push(await captureSurface(page, canvas));
    const needsImage = captureViewport || visual || !hasContent;
    const capture = () => captureBrowserViewport(page, signal);
    const viewport = needsImage ? pngUrl(await pictureForModel(page, 'png', capture)) : null;
    return { snapshot, surfaces, viewport };
  } catch (error) {
    await releaseHandles(surfaces.map(({ element }) => element));
    throw error;
  }
}

async function withoutHiddenText(page: Page, snapshot: string, hidden: ReadonlySet<string>): Promise<string> {
  const lines = snapshot.split('\n');
  const unseen = await Promise.all(
    lines.map(async (line) => {
      const node = parseSnapshotLine(line);
      if (!node?.text || !hidden.has(node.text)) return false;
      // A visible control may have its name from a hidden label.
      return !(node.reference && (await isReferenceShown(page, node.reference)));
    }),
  );

  let removedDepth = Number.POSITIVE_INFINITY;
  const kept = lines.filter((line, index) => {
    const depth = indentationOf(line);
    if (depth > removedDepth) return false;
    removedDepth = unseen[index] ? depth : Number.POSITIVE_INFINITY;
    return !unseen[index];
  });
  return kept.join('\n');
}

async function isReferenceShown(page: Page, reference: string): Promise<boolean> {
  const element = page.getByRef(reference);
  try {
    if (!(await element.isVisible())) return false;
    return await element.evaluate(withHelper(isShown, isElementShown), undefined, {
      timeout: ELEMENT_TIMEOUT_MS,
    });
  } catch {
    return false;
  }
}

async function captureSurface(page: Page, box: CanvasBox): Promise<CanvasSurface> {
  const { index, ...clip } = box;
  // Hiding the caret would restyle the page's fields, which the bindings take for a change.
  const png = await page.screenshot({ type: 'png', clip, scale: 'css', caret: 'initial', timeout: 10_000 });
  const element = await page.evaluateHandle(canvasAt, index);
  return { ...box, id: `canvas-${index}`, element, image: pngUrl(png), hash: sha256(png) };
}

const pngUrl = (png: Buffer) => `data:image/png;base64,${png.toString('base64')}`;
