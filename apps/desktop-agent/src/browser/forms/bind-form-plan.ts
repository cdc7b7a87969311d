import type { ElementHandle, Frame, JSHandle, Page } from 'playwright-core';

import { SENSITIVE_FIELDS } from '#shared/browser/sensitive-fields.ts';
import { findElement, releaseHandles, watchInterruptions } from '../targets/handles.ts';
import {
  type BoundControl,
  type BoundForm,
  executeFormPlan,
  type FormPlanResult,
  type FormPlanRun,
} from './execute-form-plan.ts';
import { type PlannedField, validateBrowserFormPlan } from './form-plan.ts';
import { type ControlState, createWidget } from './widget.in-page.ts';

/** A form plan tied to the live controls of one document. It never binds again. */
export interface FormPlanBinding {
  /** Whether the document, the controls and the markup around them are as they were when the plan was bound. */
  matches(): Promise<boolean>;
  /** Throws only when cancelled. Any other failure ends the plan and is told in the result. */
  execute(run: FormPlanRun): Promise<FormPlanResult>;
  dispose(): Promise<void>;
}

const LONGEST_SCOPE = 65_000;

export async function bindBrowserFormPlan(
  page: Page,
  plan: unknown,
  signal?: AbortSignal | null,
): Promise<FormPlanBinding> {
  validateBrowserFormPlan(plan);
  const handles: JSHandle[] = [];
  const { frame, controls, markup } = await bindControls(page, plan.fields, handles, signal).catch(
    async (error) => {
      await releaseHandles(handles);
      throw error;
    },
  );
  const [pageUrl, frameUrl] = [page.url(), frame.url()];
  const interruptions = watchInterruptions(page);

  const form: BoundForm = {
    frame,
    controls,
    async isSameDocument() {
      if (interruptions.interrupted || frame.isDetached()) return false;
      if (page.url() !== pageUrl || frame.url() !== frameUrl) return false;
      return controls[0]!.widget.evaluate((widget) => widget.isInCurrentDocument()).catch(() => false);
    },
    async isStableFrom(position) {
      if (!(await form.isSameDocument())) return false;
      const untouched = controls.slice(position);
      const states = await Promise.all(untouched.map(({ widget }) => readState(widget)));
      return JSON.stringify(states) === JSON.stringify(untouched.map(({ initial }) => initial));
    },
  };

  return Object.freeze({
    async matches() {
      if (!(await form.isStableFrom(0))) return false;
      const now = await readMarkup(controls).catch(() => []);
      return markup.every((reviewed, index) => reviewed === now[index]);
    },
    execute: (run) => executeFormPlan(form, { ...run, cancellation: run.cancellation ?? signal }),
    dispose() {
      interruptions.stop();
      return releaseHandles(handles);
    },
  } satisfies FormPlanBinding);
}

/** Every handle that it takes goes into `handles`, also when it fails. */
async function bindControls(
  page: Page,
  fields: readonly PlannedField[],
  handles: JSHandle[],
  signal: AbortSignal | null | undefined,
) {
  const controls: BoundControl[] = [];
  let frame: Frame | null = null;
  for (const field of fields) {
    signal?.throwIfAborted();
    const element = await findElement(page, field.target);
    if (!element) throw new Error('Field is no longer present.');
    handles.push(element);
    const owner = await element.ownerFrame();
    frame ??= owner;
    if (!owner || owner !== frame) throw new Error('Fields must share one document.');
    controls.push(await bindControl(field, element, handles));
  }
  const markup = await readMarkup(controls);
  if (markup.some(({ length }) => length > LONGEST_SCOPE)) {
    throw new Error('The field widget is too large for a stable binding.');
  }
  return { frame: frame!, controls, markup };
}

async function bindControl(
  field: PlannedField,
  element: ElementHandle,
  handles: JSHandle[],
): Promise<BoundControl> {
  const widget = await element.evaluateHandle(createWidget, SENSITIVE_FIELDS);
  handles.push(widget);
  const initial = await readState(widget);
  if (field.kind === 'picker' && !(await widget.evaluate((own) => own.isDistinct()))) {
    throw new Error('The picker has no isolated or explicitly related widget.');
  }
  if (!initial || !FITS[field.kind](initial)) throw new Error('Unsupported editable control.');
  return { field, element, widget, initial };
}

const FITS: Record<PlannedField['kind'], (state: ControlState) => boolean> = {
  fill: ({ readOnly }) => !readOnly,
  select: ({ tag }) => tag === 'SELECT',
  // Whether a field has a picker. A read-only control of any role opens it when it is clicked.
  picker: ({ readOnly, role }) => readOnly || role === 'combobox',
};

const readState = (widget: BoundControl['widget']) => widget.evaluate((own) => own.state()).catch(() => null);

const readMarkup = (controls: readonly BoundControl[]) =>
  Promise.all(controls.map(({ widget }) => widget.evaluate((own) => own.markup())));
