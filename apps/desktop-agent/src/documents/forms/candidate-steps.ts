// The steps of a browser plan that fill in an application from the saved résumé.
import type { Locator, Page } from 'playwright-core';

import { errorMessage } from '#shared/coded-error.ts';
import {
  browserStepTarget,
  firstVisibleSemanticLocator,
  type RunPlanStep,
  StepRefused,
} from '../../browser/contract.ts';
import type { HostedAI } from '../../hosted/ai/hosted-ai.ts';
import {
  candidateFieldValue,
  candidateProfileFromResumeText,
  isCandidateFieldMetadata,
  prepareApplicationResume,
} from '../library/contact-profile.ts';
import type { ResumePolicy } from '../library/resume-evidence.ts';
import { getResume, type Resume } from '../library/resume-store.ts';
import { attachResume, FILLING_IS_OFF, NO_RESUME } from './application-draft.ts';
import { documentUploadsEnabled, formFillingEnabled, inspectApplicationPage } from './application-page.ts';
import type { InspectForm } from './form-inspection.ts';

/**
 * What the steps need from outside. `extract` is the AI call that reads details from the résumé,
 * and `inspectForm` judges the page before an upload.
 */
export interface CandidateStepTools {
  readonly rootDir: string;
  readonly policy: ResumePolicy;
  readonly extract: HostedAI['extractPageEntitiesWithAI'];
  readonly inspectForm: InspectForm;
}

const INPUT_TIMEOUT_MS = 8000;

/**
 * Builds both steps over the same tools. Conditions that the person can settle, such as a missing
 * résumé or a disabled setting, end in `StepRefused` through `refuse`.
 */
export function createCandidateSteps({ rootDir, policy, extract, inspectForm }: CandidateStepTools) {
  /** Fills in a field with what the résumé says of the person: only what its own text proves. */
  const fillCandidateField: RunPlanStep = async (step, { page, signal }) => {
    const { field = '' } = step;
    // Comes first because it also checks the setting: with filling switched off, neither the
    // résumé nor the AI is consulted.
    const saved = await savedResume(step.resumeId);
    const resume = await prepareApplicationResume(rootDir, saved, { extract, policy }).catch(refuse);
    const profile = candidateProfileFromResumeText(resume.text, resume.contactProfile, policy);
    const value = candidateFieldValue(profile, field);
    // An empty value is refused before the page is touched, so a field is never cleared for want
    // of an answer.
    if (!value) return refuse(`Your resume doesn’t say what to enter as “${field}”. Fill it in yourself.`);

    const target = browserStepTarget(step);
    // The target that the plan describes goes first. Only when it finds nothing visible are the
    // page's own names and labels searched.
    const control = (await firstVisibleSemanticLocator(page, target)) ?? (await onlyControlFor(page, field));
    if (!control) return refuse(`The form shows no field for “${field}”, or more than one.`);
    await control.fill(value, { timeout: INPUT_TIMEOUT_MS, signal });
    // Reads the field back, since a page's script may reformat or drop the input. If “555 0100”
    // became “5550100”, the step would fail with a plain error, not a refusal.
    if ((await control.inputValue()).trim() !== value) throw new Error('The field did not keep its value.');
  };

  const uploadSavedResume: RunPlanStep = async ({ resumeId }, { page }) => {
    const resume = await savedResume(resumeId);
    if (!(await documentUploadsEnabled(rootDir)))
      return refuse('Uploading documents is disabled in Autofill & Sign-in settings.');
    // Only an application gets to see the résumé, whatever the plan takes the page for.
    const inspection = await inspectApplicationPage(page, inspectForm);
    // The eligibility check happens inside, where the upload field is looked up. Its errors become
    // refusals, and so do those of reading or attaching the file.
    await attachResume(rootDir, page, inspection, resume).catch(refuse);
  };

  // Returns a résumé or throws, so callers need no null check. A failing lookup is refused with
  // its own reason, and one that finds nothing with `NO_RESUME`.
  async function savedResume(id: string | undefined): Promise<Resume> {
    if (!(await formFillingEnabled(rootDir))) return refuse(FILLING_IS_OFF);
    return (await getResume(rootDir, id).catch(refuse)) ?? refuse(NO_RESUME);
  }

  return { fillCandidateField, uploadSavedResume };
}

/** The one visible control whose names and labels speak of the field. */
async function onlyControlFor(page: Page, field: string): Promise<Locator | null> {
  // The positions found below count within this filtered list, and `nth` evaluates it again. They
  // hold only as long as the same controls stay visible.
  const controls = page.locator('input, textarea').filter({ visible: true });
  const described = await controls.evaluateAll((found) =>
    found.map((control) => {
      // `labels` can be null, as it is for hidden inputs, which the fallback below turns into an
      // empty text.
      const { labels } = control as HTMLInputElement;
      const names = ['name', 'id', 'autocomplete', 'placeholder', 'aria-label'];
      return {
        ...Object.fromEntries(names.map((name) => [name, control.getAttribute(name)])),
        label: Array.from(labels ?? [], (label) => label.textContent).join(' '),
      };
    }),
  );
  // Keeps the positions of matching controls; an empty array adds nothing. A match at 2 alone
  // gives [2] and that control, while [1, 2] is ambiguous and gives null, as does [].
  const matches = described.flatMap((attributes, at) =>
    isCandidateFieldMetadata(attributes, field) ? at : [],
  );
  return matches.length === 1 ? controls.nth(matches[0]!) : null;
}

/**
 * Declared as `never`, so that it can end an expression after `??` or serve as a `catch` handler
 * without widening the result's type. Where `errorMessage` yields no text, the reason itself is
 * written out.
 */
function refuse(reason: unknown): never {
  throw new StepRefused('application_fill_refused', errorMessage(reason) || String(reason));
}
