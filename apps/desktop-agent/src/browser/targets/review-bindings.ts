import type { ElementHandle, JSHandle, Page } from 'playwright-core';

import { PROTECTED_INPUTS } from '#shared/browser/sensitive-fields.ts';
import { referencesOf, type ToolArguments } from '../session/tool-arguments.ts';
import type { FieldState } from './field-state.ts';
import { findElement, releaseHandles } from './handles.ts';
import { readLandmarks, watchControls, watchLinks, watchPreparation } from './review-bindings.in-page.ts';
import { withHelper } from './shown.in-page.ts';

/**
 * A review binding tells whether an action that was planned and reviewed a moment ago still meets the same thing.
 * It looks at the action's own control, its form and the document, so that an advertisement elsewhere does not matter.
 */
export interface ReviewBinding<Answer = boolean> {
  matches(tool: string, args: ToolArguments, fieldState: FieldState): Promise<Answer>;
  dispose(): Promise<void>;
}

export interface PreparationBinding extends ReviewBinding {
  /** Whether the call edits only fields that were captured. */
  supports(tool: string, args: ToolArguments): boolean;
}

const PREPARATION_TOOLS = ['browser_type', 'browser_fill_form', 'browser_select_option'];
const INTERACTION_TOOLS = [
  'browser_click',
  'browser_hover',
  'browser_select_option',
  'browser_press_key',
  'browser_type',
];
const MOST_PREPARED_FIELDS = 40;
/** A whole page that serves as a scope must not become a binding. */
const LONGEST_SCOPE = 64_000;

/** The binding of clicks, hovers and keys that only inspect. */
export async function captureMCPInteractionState(
  page: Page,
  fieldState: FieldState,
): Promise<ReviewBinding | null> {
  const isUnchanged = notePage(page, fieldState);
  const rules = { protectedInputs: PROTECTED_INPUTS, longestScope: LONGEST_SCOPE };
  const watch = await page.evaluateHandle(withHelper(readLandmarks, watchControls), rules).catch(() => null);
  if (!watch) return null;

  return createBinding([watch], async (tool, { target }, fields) => {
    if (!INTERACTION_TOOLS.includes(tool) || !isUnchanged(fields)) return false;
    if (tool === 'browser_press_key') return watch.evaluate((controls) => controls.isFocusUnchanged());
    const judge = (element: ElementHandle) =>
      watch.evaluate((controls, control) => controls.isUnchanged(control), element);
    return (await judgeInMainFrame(page, target, judge)) ?? false;
  });
}

/** The binding of navigations through links. It answers null for a call that no link of the page stands behind. */
export async function captureMCPNavigationState(
  page: Page,
  fieldState: FieldState,
): Promise<ReviewBinding<boolean | null> | null> {
  const isUnchanged = notePage(page, fieldState);
  const watch = await page.evaluateHandle(watchLinks).catch(() => null);
  if (!watch) return null;

  return createBinding([watch], async (tool, { target, url = '' }, fields) => {
    if (tool !== 'browser_click' && tool !== 'browser_navigate') return null;
    if (!isUnchanged(fields)) return false;
    if (tool === 'browser_navigate') return watch.evaluate((links, address) => links.leadTo(address), url);
    return judgeInMainFrame(page, target, (element) =>
      watch.evaluate((links, link) => links.isUnchanged(link), element),
    );
  });
}

/** The binding of field edits that can be undone. */
export async function captureMCPPreparationState(
  page: Page,
  fieldState: FieldState,
): Promise<PreparationBinding | null> {
  if (fieldState.length === 0 || fieldState.length > MOST_PREPARED_FIELDS) return null;
  const isUnchanged = notePage(page, fieldState);
  const targets = [...new Set(fieldState.map(({ target }) => target))];
  const elements = await Promise.all(targets.map((target) => findElement(page, target)));
  const captured = await capturePreparation(page, elements).catch(() => null);
  await releaseHandles(elements);
  if (!captured) return null;

  const { watch, bound } = captured;
  const selected = (tool: string, args: ToolArguments) =>
    PREPARATION_TOOLS.includes(tool) ? referencesOf(args) : [];
  const supports = (tool: string, args: ToolArguments) =>
    selected(tool, args).length > 0 && selected(tool, args).every((target) => bound[targets.indexOf(target)]);

  const binding = createBinding([watch], async (tool, args, fields) => {
    if (!supports(tool, args) || !isUnchanged(fields)) return false;
    const answers = selected(tool, args).map((target) =>
      judgeInMainFrame(page, target, (element) =>
        watch.evaluate((form, field) => form.isUnchanged(field.index, field.element), {
          index: targets.indexOf(target),
          element,
        }),
      ),
    );
    return (await Promise.all(answers)).every(Boolean);
  });
  return Object.freeze({ ...binding, supports });
}

/** Fails for elements of other frames, which cannot be handed to the main one. */
async function capturePreparation(page: Page, found: readonly (ElementHandle | null)[]) {
  const elements = found.filter((element) => element !== null);
  if (elements.length < found.length) throw new Error('Preparation target unavailable.');
  const form = { elements, longestScope: LONGEST_SCOPE };
  const watch = await page.evaluateHandle(withHelper(readLandmarks, watchPreparation), form);
  return { watch, bound: await watch.evaluate(({ bound }) => bound) };
}

/** Notes the address and the fields, and returns the test whether both are still the same. */
function notePage(page: Page, fieldState: FieldState): (current: FieldState) => boolean {
  const url = page.url();
  const fields = JSON.stringify(fieldState);
  return (current) => page.url() === url && JSON.stringify(current) === fields;
}

/** A binding that cannot answer, as after a navigation, says no. */
function createBinding<Answer>(
  handles: readonly JSHandle[],
  matches: ReviewBinding<Answer>['matches'],
): ReviewBinding<Answer | false> {
  return Object.freeze({
    matches: (tool, args, fieldState) => matches(tool, args, fieldState).catch(() => false as const),
    dispose: () => releaseHandles(handles),
  } satisfies ReviewBinding<Answer | false>);
}

/** False when the element is gone, null when it lies in another frame. */
async function judgeInMainFrame(
  page: Page,
  target: string | undefined,
  judge: (element: ElementHandle) => Promise<boolean | null>,
): Promise<boolean | null> {
  const element = target ? await findElement(page, target) : null;
  if (!element) return false;
  try {
    return (await element.ownerFrame()) === page.mainFrame() ? await judge(element) : null;
  } finally {
    await releaseHandles([element]);
  }
}
