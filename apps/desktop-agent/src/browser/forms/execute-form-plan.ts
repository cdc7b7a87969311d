import type { ElementHandle, Frame, JSHandle } from 'playwright-core';

import { errorMessage } from '#shared/coded-error.ts';
import { raceRequestCancellation } from '../../execution/request-cancellation.ts';
import { pauseUnlessCancelled, readBrowserContext } from '../safety/bounded-read.ts';
import { SELECT_ALL } from '../session/owned-page.ts';
import { editorKind } from '../session/targets.in-page.ts';
import { chooseInList } from '../targets/choose-in-list.ts';
import { releaseHandles } from '../targets/handles.ts';
import { TAKE_TEXT } from '../targets/own-caret.ts';
import { fillBeside, takeKeys } from '../targets/own-place.in-page.ts';
import type { PlannedField, PlannedOption } from './form-plan.ts';
import type { ControlState, Widget } from './widget.in-page.ts';

export interface BoundControl {
  readonly field: PlannedField;
  readonly element: ElementHandle;
  readonly widget: JSHandle<Widget>;
  readonly initial: ControlState;
}

export interface BoundForm {
  readonly frame: Frame;
  readonly controls: readonly BoundControl[];
  isSameDocument(): Promise<boolean>;
  /** Whether it is the same document, in which the controls from this position on are untouched. */
  isStableFrom(position: number): Promise<boolean>;
}

export interface FormPlanRun {
  /** Throws when the page must not be touched. */
  readonly assertSafe: () => Promise<unknown>;
  readonly maxInputs: number;
  /** Hears the running count before each input. */
  readonly onInput?: (inputs: number) => void;
  /** By default the signal with which the plan was bound. */
  readonly cancellation?: AbortSignal | null;
}

export interface FormPlanResult {
  readonly complete: boolean;
  /** The targets whose own value proved to be the planned one. */
  readonly verified: readonly string[];
  /** How many were attempted. */
  readonly inputs: number;
  readonly reason?: string;
}

/** Sends one input to an element, after all checks and within the budget. */
type Dispatch = (
  element: ElementHandle,
  input: (limits: { timeout: number; signal: AbortSignal }) => Promise<unknown>,
) => Promise<void>;

const INPUT_TIMEOUT_MS = 3000;
const VALUE_TIMEOUT_MS = 1500;
const OPTION_TIMEOUT_MS = 2500;
const POLL_MS = 50;
const CONTEXT_CHANGED = 'The field document or interaction context changed.';

/** Sets and verifies field after field. Nothing is undone, and an uncertain input is never repeated or forced. */
export async function executeFormPlan(form: BoundForm, run: FormPlanRun): Promise<FormPlanResult> {
  const { assertSafe, maxInputs, onInput, cancellation } = run;
  const verified: string[] = [];
  let inputs = 0;

  // A page that shows a dialog answers nothing, so the plan must not wait for it.
  const page = form.frame.page();
  const interruption = new AbortController();
  const onDialog = () => interruption.abort(new Error(CONTEXT_CHANGED));
  const signal = AbortSignal.any([interruption.signal, ...(cancellation ? [cancellation] : [])]);

  async function check(): Promise<void> {
    signal.throwIfAborted();
    if (!(await form.isSameDocument())) throw new Error(CONTEXT_CHANGED);
    await assertSafe();
  }

  const dispatch: Dispatch = async (element, input) => {
    await check();
    if (inputs >= maxInputs) throw new Error('Field plan action budget exhausted.');
    if (!(await element.isVisible()) || !(await element.isEnabled()))
      throw new Error('The control is unavailable.');
    signal.throwIfAborted();
    inputs++;
    onInput?.(inputs);
    await input({ timeout: INPUT_TIMEOUT_MS, signal });
    signal.throwIfAborted();
  };

  async function setAll(): Promise<void> {
    for (const [position, control] of form.controls.entries()) {
      await check();
      if (!(await form.isStableFrom(position))) throw new Error('An unexecuted field changed.');
      if (isCombobox(control) || !(await holdsItsValue(control)))
        await setField(form, control, dispatch, signal);
      await check();
      await verify(form, control);
      verified.push(control.field.target);
    }
    // A later field may have reset an earlier one, as with dependent dates.
    const held = await Promise.all(form.controls.map(holdsItsValue));
    if (!held.every(Boolean)) throw new Error('A previously verified field changed.');
    if (!(await form.isSameDocument())) throw new Error(CONTEXT_CHANGED);
  }

  page.on('dialog', onDialog);
  try {
    await raceRequestCancellation(signal, setAll);
    return { complete: true, verified, inputs };
  } catch (error) {
    cancellation?.throwIfAborted();
    return { complete: false, verified: [...verified], inputs, reason: errorMessage(error).slice(0, 300) };
  } finally {
    page.off('dialog', onDialog);
  }
}

async function setField(form: BoundForm, control: BoundControl, dispatch: Dispatch, signal: AbortSignal) {
  const { field, element, widget } = control;
  const { value } = field;
  if (field.kind === 'picker') {
    // Without the caret its list would close.
    await element.evaluate(takeKeys);
    await dispatch(element, (limits) => element.click(limits));
    try {
      if (field.query) await search(control, field.query, dispatch);
      return await choose(control, await findOption(form.frame, control, field.option, signal), dispatch);
    } catch (error) {
      // What it has opened would cover other fields. In a dialog, Escape might close that, too.
      const key = (await widget.evaluate((own) => own.isInDialog()).catch(() => true)) ? 'Tab' : 'Escape';
      if (!signal.aborted) await element.press(key, { timeout: INPUT_TIMEOUT_MS, signal }).catch(() => {});
      throw error;
    }
  }
  if (field.kind === 'fill') {
    return dispatch(element, async (limits) => {
      const isDrawn = (await element.evaluate(editorKind)) === 'drawn';
      if (isDrawn) await element.press(SELECT_ALL, limits);
      else await element.evaluate(TAKE_TEXT);
      if (!(await element.evaluate(fillBeside, { text: value }))) await element.fill(value, limits);
    });
  }
  if (!(await widget.evaluate((own, wanted) => own.hasOneOption(wanted), value))) {
    throw new Error('The requested native option is unavailable or ambiguous.');
  }
  return dispatch(element, (limits) => chooseInList(element, { value }, limits));
}

async function search({ widget }: BoundControl, query: string, dispatch: Dispatch): Promise<void> {
  const found = await widget.evaluateHandle((own) => own.searchControl());
  try {
    const control: ElementHandle | null = found.asElement();
    if (!control) throw new Error('The widget has no unique editable search control.');
    await dispatch(control, (limits) => control.fill(query, limits));
  } finally {
    await releaseHandles([found]);
  }
}

/** Waits for the one visible option of that exact name inside the widget. Of several, the first is never taken. */
async function findOption(
  frame: Frame,
  { widget }: BoundControl,
  { role, name }: PlannedOption,
  signal: AbortSignal,
) {
  const candidates = role
    ? frame.getByRole(role, { name, exact: true })
    : frame.getByText(name, { exact: true });
  const deadline = Date.now() + OPTION_TIMEOUT_MS;
  do {
    signal.throwIfAborted();
    const all = await candidates.elementHandles();
    const offered = await widget.evaluate((own, options) => options.map(own.offers), all);
    const kept = all.filter((_, index) => offered[index]);
    const option = kept.length === 1 ? kept[0] : undefined;
    await releaseHandles(all.filter((handle) => handle !== option));
    if (option) return option;
    if (kept.length > 1) throw new Error('The requested option is ambiguous within its widget.');
    await pauseUnlessCancelled(POLL_MS, signal);
  } while (Date.now() < deadline);
  throw new Error('The requested exact option is unavailable in its widget.');
}

async function choose({ widget }: BoundControl, option: ElementHandle, dispatch: Dispatch): Promise<void> {
  try {
    const refusal = await widget.evaluate((own, candidate) => own.refusalOf(candidate), option);
    if (refusal) throw new Error(refusal);
    await dispatch(option, (limits) => option.click(limits));
  } finally {
    await releaseHandles([option]);
  }
}

/**
 * Checks that a field has its value. Only that itself is proof; a typed query or a clicked option is none.
 */
async function verify({ frame }: BoundForm, control: BoundControl): Promise<void> {
  const wanted = { widget: control.widget, value: control.field.value, collapsed: isCombobox(control) };
  const settled = await frame
    .waitForFunction(({ widget, value, collapsed }) => widget.shows(value, collapsed), wanted, {
      timeout: VALUE_TIMEOUT_MS,
      polling: POLL_MS,
    })
    .catch(() => null);
  await releaseHandles([settled]);
  if (!settled || !(await holdsItsValue(control)))
    throw new Error('The requested field value was not verified.');
}

/**
 * Whether a picker is also a field to type in. The text there may be the wanted one without the option having
 * been chosen, so it is always opened.
 */
const isCombobox = ({ field, initial }: BoundControl) => field.kind === 'picker' && !initial.readOnly;

async function holdsItsValue({ field, widget }: BoundControl): Promise<boolean> {
  const state = await readBrowserContext(() => widget.evaluate((own) => own.state())).catch(() => null);
  return state?.value === field.value;
}
