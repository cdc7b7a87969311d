import { brandText } from '../../../core/brand-text.ts';

interface Step {
  readonly title: string;
  readonly text: string;
}

const OPEN_WEBSITE: Step = {
  title: 'Open the website',
  text: 'Use the address bar in the browser pane.',
};
const RECORDING: readonly Step[] = [
  {
    title: 'Confirm sign-in',
    text: 'If needed, sign in yourself. Login details and credentials are never recorded.',
  },
  {
    title: 'Record the missing steps',
    text: 'Choose Start recording, demonstrate the steps, then stop at the review screen.',
  },
];

/** Asks the user to show the agent what it couldn't do. */
export function WorkflowTeachingGuide({
  preserveCurrentPage = false,
}: {
  readonly preserveCurrentPage?: boolean;
}) {
  const steps = preserveCurrentPage ? RECORDING : [OPEN_WEBSITE, ...RECORDING];
  return (
    <div className="workflow-teaching-guide">
      <h3 aria-level={2}>
        {brandText(
          preserveCurrentPage ? 'Show {{BRAND_NAME}} the missing steps' : 'Teach {{BRAND_NAME}} this website',
        )}
      </h3>
      <p>
        {brandText(
          preserveCurrentPage
            ? 'The website is open. Record only the steps {{BRAND_NAME}} could not complete.'
            : 'Open the website once, then show {{BRAND_NAME}} the missing steps.',
        )}
      </p>
      <ol>
        {steps.map(({ title, text }, index) => (
          <li key={title}>
            <span className="teaching-step-number">{index + 1}</span>
            <div>
              <strong>{title}</strong>
              <p>{text}</p>
            </div>
          </li>
        ))}
      </ol>
      <div className="workflow-teaching-safety">
        <strong>Stop before the final action</strong>
        <p>Do not include the final send, submit, payment, transfer, or publish step in the recording.</p>
      </div>
      <p className="workflow-teaching-chat-hint">
        {brandText('Already signed in or need help? Tell {{BRAND_NAME}} below.')}
      </p>
    </div>
  );
}
