import type { JsonRecord } from '#shared/checks.ts';
import type { OperationQuestion, OperationResult } from '../operation.ts';
import type { Form } from './form.ts';

/** How a model answers an operation. */
export interface OperationGuide {
  /** What the answer is for and how to find it, told to the model. */
  readonly purpose: string;
  /** The form of what the model writes. */
  readonly form: Form;
  /** Makes the operation's result of it. */
  readonly finish: (written: JsonRecord, question: OperationQuestion) => OperationResult;
}

type Finish = OperationGuide['finish'];

export const asWritten: Finish = (written) => ({ result: written });

export const asFields: Finish = (written) => ({ result: { ok: true, ...written } });

export const asData: Finish = (written) => ({ result: { ok: true, data: written } });

/** Only one member of what was written is the result. */
export function asMember(name: string): Finish {
  return (written) => ({ result: written[name] });
}
