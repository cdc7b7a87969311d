import { isOutcomeUnknown } from '../../execution/failure.ts';
import {
  getRequestCancellationSignal,
  throwIfRequestCancelled,
} from '../../execution/request-cancellation.ts';

/**
 * Tries one of several ways to do something; a failure leaves it to the next. Not when the failed one has perhaps
 * written something: then another way might write it twice. A turn that was stopped tries nothing more.
 */
export async function attempt<Result>(way: () => Promise<Result | null>): Promise<Result | null> {
  throwIfRequestCancelled();
  try {
    return await way();
  } catch (error) {
    if (isOutcomeUnknown(error) || getRequestCancellationSignal()?.aborted) throw error;
    return null;
  }
}
