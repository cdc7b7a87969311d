import type { LibraryWorkflow, WorkflowDefinition, WorkflowSource } from '#shared/workflows/contract.ts';
import type { DialogOptions } from '../core/orvan-dialog.ts';

/** What the Automations page leaves to the window. */
export interface LibraryHandlers {
  confirm(question: DialogOptions): Promise<boolean>;
  run(workflow: LibraryWorkflow): Promise<unknown>;
  /** Absent where recording isn't offered. */
  readonly record?: (() => unknown) | undefined;
  openPublishing(): unknown;
  /** Asks the makers for an automation that is missing. */
  request(): unknown;
}

export interface WorkflowLibraryFeature {
  /** Draws the Automations page and loads its list. */
  show(handlers: LibraryHandlers): void;
  /** Does nothing where the page has never been shown. */
  refresh(): Promise<unknown>;
}

/** An automation of the library, one that is still to be described, or the plan of the task on screen. */
export interface InspectedWorkflow extends Partial<Omit<WorkflowDefinition, 'source'>> {
  readonly source?: WorkflowSource | 'new' | 'task_plan';
  readonly stages?: readonly { readonly title?: string; readonly detail?: string }[];
}

export interface InspectorHandlers {
  /** Tests a draft. */
  run(draft: WorkflowDefinition): unknown;
  onSaved(): Promise<unknown>;
}

export interface WorkflowInspectorFeature {
  configure(handlers: InspectorHandlers): void;
  open(workflow: InspectedWorkflow, options?: { readonly openEditor?: boolean }): void;
  /** Told of an automation that was saved elsewhere: its instructions are unsaved no more. */
  forgetInstructions(saved: WorkflowDefinition): Promise<void>;
}
