// Asks for the background that a search needs: a résumé, or a description in the user's own words.
import { errorMessage } from '#shared/coded-error.ts';
import { DOCUMENT_MAX_BYTES } from '#shared/documents/file-types.ts';
import type { Ask } from '../../contracts/jobs/contract.ts';

export const RESUME_FILES = '.pdf,.docx,.txt';
const SENT =
  'Resume text is sent to Orvanta AI for analysis; professional strengths are used for web research.';
const FIRST_DETAIL = `Upload a PDF, DOCX, or TXT (up to 5 MB). Leave the file empty to continue without a resume. The original and extracted text are saved on this device for future searches. ${SENT}`;
const TOO_LARGE = 'Choose a resume smaller than 5 MB.';

/** The id of a saved résumé, `none` to go on without one, or null when the user dismisses the question. */
export async function collect(ask: Ask): Promise<string | null> {
  const { resume } = await window.OrvanApi.json('/api/job-search/resume', { cache: 'no-store' }).catch(
    (error: unknown) => {
      throw new Error(errorMessage(error) || 'Could not load the saved resume.');
    },
  );
  if (!resume) return askForFile(ask);
  const answer = await ask({
    title: 'Your resume',
    detail: `Saved locally: ${resume.filename}. Reuse it or upload another version. ${SENT}`,
    choices: [
      { value: 'reuse', label: 'Use saved resume' },
      { value: 'upload', label: 'Upload another resume' },
      { value: 'skip', label: 'Continue without a resume' },
    ],
    selectedChoices: ['reuse'],
    singleChoice: true,
    choicesRequired: true,
    confirmLabel: 'Continue',
  });
  if (!answer) return null;
  const [choice] = answer.choices ?? [];
  if (choice === 'upload') return askForFile(ask);
  return choice === 'skip' ? 'none' : resume.id;
}

export async function collectExperience(ask: Ask, value = ''): Promise<string | null> {
  const answer = await ask({
    title: 'Your experience and skills',
    detail:
      'No resume needed. Describe your current or previous roles, years of experience, key skills, education, and achievements. For a first job, include projects or coursework. This background is used for AI matching and saved locally.',
    inputLabel: 'Professional background',
    inputType: 'lines',
    inputRequired: true,
    inputValue: value,
    confirmLabel: 'Continue',
  });
  return answer?.value ?? null;
}

/** Makes the file the current résumé. Fails in words for the user. */
export async function uploadResume(file: File): Promise<string> {
  const bytes = await file.arrayBuffer().catch(() => {
    throw new Error('Could not read the selected file.');
  });
  const { resume } = await window.OrvanApi.json('/api/job-search/resume', {
    method: 'POST',
    body: { filename: file.name, content: new Uint8Array(bytes) },
  });
  return resume.id;
}

async function askForFile(ask: Ask): Promise<string | null> {
  let detail = FIRST_DETAIL;
  for (;;) {
    const answer = await ask({
      title: 'Upload your resume (optional)',
      detail,
      inputLabel: 'Resume',
      inputType: 'file',
      inputAccept: RESUME_FILES,
      inputRequired: false,
      confirmLabel: 'Continue',
    });
    if (!answer) return null;
    if (!answer.file) return 'none';
    if (answer.file.size > DOCUMENT_MAX_BYTES) {
      detail = TOO_LARGE;
      continue;
    }
    try {
      return await uploadResume(answer.file);
    } catch (error) {
      detail = errorMessage(error) || 'Could not save this resume. Try another file.';
    }
  }
}
