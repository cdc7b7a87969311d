import type { SiteAddresses } from '../../hosted/policy/site-urls.ts';
import { getCurrentTime } from '../conversation/current-time.ts';
import type { ActionExecutors } from './action-executor.ts';
import { createOpenUrl } from './open-url.ts';

/** The actions that the ground carries out. An area brings its own as the `executors` of its `area.ts`. */
export function createActionExecutors({
  siteAddresses,
  hasBrowser,
}: {
  readonly siteAddresses: SiteAddresses;
  readonly hasBrowser: boolean;
}): ActionExecutors {
  return {
    get_current_time: async ({ parameters }) => ({ ...getCurrentTime(parameters), verified: true }),
    // The conversation puts a button under this that saves the answer before it.
    export_conversation_pdf: async ({ action }) => ({
      ok: true,
      action,
      message: 'Here you can save the answer as a PDF.',
      verified: true,
    }),
    // Within a spread nobody would notice a mistyped name.
    ...(hasBrowser && ({ open_url: createOpenUrl(siteAddresses) } satisfies ActionExecutors)),
  };
}
