import { isFilledText, listOf, membersOf } from '#shared/checks.ts';
import type { JobSearchInputs } from '#shared/jobs/job-search.ts';
import { getResume } from '../../documents/contract.ts';
import { requireJobSearchPresentation, selectedResumeId } from '../preferences.ts';
import { escapeMarkdown } from './results-markdown.ts';
import type { JobSearchTools } from './run-job-search.ts';

/** What would make the selected résumé stronger, as a list in Markdown; or why there is none. */
export async function suggestResumeImprovements(
  { rootDir, productPolicy, ai }: Pick<JobSearchTools, 'rootDir' | 'productPolicy' | 'ai'>,
  inputs: JobSearchInputs,
): Promise<string> {
  const { copy } = requireJobSearchPresentation(productPolicy);
  const resumeId = selectedResumeId(inputs);
  const resume = resumeId ? await getResume(rootDir, resumeId) : null;
  if (!resume) return copy.resumeAdviceRequired;
  const advice = await ai.suggestResumeImprovementsWithAI({ resumeText: resume.text });
  if (advice.ok !== true) return copy.resumeAdviceUnavailable;
  const tips = listOf(membersOf(advice.data).tips).filter((tip) => isFilledText(tip));
  if (tips.length === 0) return copy.resumeAdviceEmpty;
  return [copy.resumeAdviceHeader, '', ...tips.map((tip) => `- ${escapeMarkdown(tip)}`)].join('\n');
}
