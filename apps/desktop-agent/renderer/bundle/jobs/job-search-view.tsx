import { Upload } from 'lucide-preact';
import { render } from 'preact';
import { useRef, useState } from 'preact/hooks';
import { errorMessage } from '#shared/coded-error.ts';
import type { JobSearchChatFeature, JobSearchView } from '../../contracts/jobs/job-search-chat.ts';
import { AGENT_NAME } from '../../page/jobs/request-chat.ts';
import { RESUME_FILES } from '../../page/jobs/resume-questions.ts';
import { Button } from '../core/controls/button.tsx';
import { registry } from '../core/registry.ts';
import { agentPanelFor } from './agent-panel.ts';
import './job-search-view.css';

const PLACE = 'job-search-chat-controls';
const PRIMARY = ['search', 'retry', 'confirm', 'use_resume'];

/** Draws the controls under the conversation, and the agent's panel beside it. */
export const renderJobSearch: JobSearchChatFeature['render'] = (
  view,
  { preservePreferences = false } = {},
) => {
  const place = document.getElementById(PLACE);
  const panel = registry.getFeature('agentPreferences');
  place?.toggleAttribute('data-job-search-active', view !== null);
  if (view) panel?.render(agentPanelFor(view));
  else if (preservePreferences) panel?.setDisabled(false);
  else panel?.clear(AGENT_NAME);
  if (!place) return;
  const { stage = '', inputs } = view?.state ?? {};
  if (stage) place.dataset.jobSearchStage = stage;
  else delete place.dataset.jobSearchStage;
  // Another stage is another question: what was being answered goes with the old one.
  const key = JSON.stringify([stage, inputs]);
  render(view && <JobSearchChatControls key={key} {...view} />, place);
};

function JobSearchChatControls({ state, onChoice, onUpload }: JobSearchView) {
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState('');
  const isRunning = useRef(false);
  const { stage, presentation } = state;
  const choices = stage === 'searching' ? [] : (presentation?.choices ?? []);
  if (choices.length === 0 && stage !== 'background') return null;

  async function run(action: () => Promise<unknown>): Promise<void> {
    if (isRunning.current) return;
    isRunning.current = true;
    setBusy(true);
    setError('');
    try {
      await action();
    } catch (failure) {
      setError(errorMessage(failure) || 'That did not work. Please try again.');
    }
    isRunning.current = false;
    setBusy(false);
  }

  return (
    <section className="job-search-options" aria-label="Job Search options">
      {stage === 'background' && (
        <p className="job-search-note">
          Describe your experience in the composer, or upload your resume. Uploaded resumes are saved locally;
          their text is sent to AI for analysis.
        </p>
      )}
      <div className="job-search-choices">
        {stage === 'background' && (
          <ResumeChooser isBusy={isBusy} onChoose={(file) => run(() => onUpload(file))} />
        )}
        {choices.map(({ id, label }) => (
          <Button
            key={id}
            type="button"
            variant={PRIMARY.includes(id) ? 'primary' : 'secondary'}
            disabled={isBusy}
            onClick={() => run(() => onChoice(id, label))}
          >
            {label}
          </Button>
        ))}
      </div>
      {error && (
        <p className="job-search-error" role="alert">
          {error}
        </p>
      )}
    </section>
  );
}

interface ResumeChooserProps {
  readonly isBusy: boolean;
  onChoose(file: File): void;
}

function ResumeChooser({ isBusy, onChoose }: ResumeChooserProps) {
  const chooser = useRef<HTMLInputElement>(null);
  return (
    <>
      <Button type="button" disabled={isBusy} onClick={() => chooser.current?.click()}>
        <Upload size={16} aria-hidden="true" />
        Upload resume (optional)
      </Button>
      <input
        ref={chooser}
        type="file"
        hidden
        aria-label="Resume (optional)"
        accept={RESUME_FILES}
        disabled={isBusy}
        onChange={({ currentTarget }) => {
          const file = currentTarget.files?.[0];
          // The same file may be chosen again after a failure.
          currentTarget.value = '';
          if (file) onChoose(file);
        }}
      />
    </>
  );
}
