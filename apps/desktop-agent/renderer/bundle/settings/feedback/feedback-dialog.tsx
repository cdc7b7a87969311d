import { X } from 'lucide-preact';
import { useEffect, useRef } from 'preact/hooks';
import { BRAND_NAME, brand } from '#shared/brand-config.ts';
import { Button } from '../../core/controls/button.tsx';
import { dropSecondPress } from '../../core/controls/drop-second-press.ts';
import { Select } from '../../core/controls/select.tsx';
import { formatByteSize } from '../../core/format-byte-size.ts';
import { useObservableStore } from '../../core/observable-store.ts';
import { accountState } from '../account/account-identity.ts';
import { StatusLine } from '../cards/setting-card.tsx';
import { Modal } from '../modal.tsx';
import { ACCEPTED_FILES } from './feedback-files.ts';
import {
  addFeedbackFiles,
  editFeedback,
  type FeedbackForm,
  feedbackDialog,
  feedbackForm,
  NO_SUPPORT,
  removeFeedbackFile,
  sendFeedback,
} from './feedback-form.ts';
import type { FeedbackQuality } from './feedback-texts.ts';

const ASK_ANYTHING =
  'Tell us what you need, what went wrong, or what you would like to see. We will send your message securely to ';

type Ratings = { readonly [Quality in FeedbackQuality | '']?: string };

const TEXTS = {
  message: {
    label: 'Send us a message',
    eyebrow: 'Help & support',
    heading: 'How can we help?',
    intro: ASK_ANYTHING,
    close: 'Close message',
    submit: 'Send message',
    ratings: null,
  },
  task: {
    label: 'Send task feedback',
    eyebrow: 'Task feedback',
    heading: 'How did this task go?',
    intro: ASK_ANYTHING,
    close: 'Close task feedback',
    submit: 'Send message',
    ratings: {
      worked_well: 'It worked well',
      partly_worked: 'It partly worked',
      needs_work: 'It needs work',
    } satisfies Ratings,
  },
  answer: {
    label: 'Give feedback on this answer',
    eyebrow: 'Answer feedback',
    heading: 'How was this answer?',
    intro:
      'Share what worked or what could be better. Only the rating, comment, selected answer and app details will be sent to ',
    close: 'Close answer feedback',
    submit: 'Send feedback',
    ratings: {
      '': 'Choose a rating',
      helpful: 'Helpful',
      needs_improvement: 'Needs improvement',
    } satisfies Ratings,
  },
  report: {
    label: 'Report inappropriate AI content',
    eyebrow: 'AI content report',
    heading: 'Report inappropriate AI content',
    intro:
      'Review the selected response and explain your concern. Only the text and attachments in this form, plus app details, will be sent for review to ',
    close: 'Close content report',
    submit: 'Send report',
    ratings: null,
  },
};

const DESCRIPTIONS = {
  message: 'Your message',
  task: 'Task context and optional comment',
  answer: 'AI response to include (editable)',
  report: 'AI response to include (editable)',
};

/** Sends support a message, also about a task, a rating of an answer, or a report of AI content. */
export function FeedbackDialog() {
  const form = useObservableStore(feedbackForm);
  if (!form.open) return null;
  return (
    <Modal key={form.kind} label={TEXTS[form.kind].label} onClose={feedbackDialog.close}>
      <Form {...form} />
    </Modal>
  );
}

function Form(form: FeedbackForm) {
  const { kind, activity } = form;
  const texts = TEXTS[kind];
  const { isLocal } = useObservableStore(accountState);
  const own = useRef<HTMLFormElement>(null);
  const locked = activity === 'sending' || activity === 'sent';
  useEffect(() => own.current?.querySelector('textarea')?.focus(), []);
  const isSent = form.status?.tone === 'success';

  function submit(event: Event): void {
    event.preventDefault();
    void sendFeedback();
  }

  const field = (name: 'description' | 'comment', label: string, placeholder: string) => (
    <label>
      {label}
      <textarea
        // A new field, as an empty one is no mistake before anything was typed again.
        key={isSent}
        className="ui-field"
        rows={name === 'comment' ? 2 : 4}
        placeholder={placeholder}
        maxLength={form.policy?.maxDescriptionCharacters}
        required={kind === 'report' || kind === 'message'}
        disabled={locked}
        value={form[name]}
        onInput={(event) => editFeedback({ [name]: event.currentTarget.value })}
      />
    </label>
  );
  const description = field(
    'description',
    DESCRIPTIONS[kind],
    'Describe your question, what happened, or what you would like to see.',
  );

  return (
    <form ref={own} className="settings-form" onSubmit={submit}>
      <header className="settings-header">
        <div>
          <small>{texts.eyebrow}</small>
          <h2>{texts.heading}</h2>
        </div>
        <button
          type="button"
          className="ui-icon-button"
          aria-label={texts.close}
          disabled={activity === 'sending'}
          onClick={feedbackDialog.close}
        >
          <X aria-hidden="true" />
        </button>
      </header>
      <p>
        {isLocal ? `${NO_SUPPORT} Copy what you write into an email to ` : texts.intro}
        <a href={`mailto:${brand.supportEmail}?subject=${BRAND_NAME}%20support`} onClick={contactSupport}>
          {brand.supportEmail}
        </a>
        .
      </p>
      {texts.ratings && (
        <Select
          aria-label={texts.heading}
          required
          disabled={locked}
          value={form.quality}
          onChange={(event) => editFeedback({ quality: event.currentTarget.value })}
        >
          {Object.entries(texts.ratings).map(([value, label]) => (
            <option key={value} value={value} disabled={value === ''}>
              {label}
            </option>
          ))}
        </Select>
      )}
      {kind === 'report' &&
        field(
          'comment',
          'Why is this content inappropriate?',
          'Describe your concern, such as harmful or offensive content.',
        )}
      {kind === 'answer' ? (
        <>
          {field('comment', 'Comment (optional)', 'What worked, or what could be better?')}
          <details>
            <summary>Review answer being shared</summary>
            {description}
          </details>
        </>
      ) : (
        <>
          {description}
          <Attachments {...form} />
        </>
      )}
      <StatusLine status={form.status} />
      <div className="ui-actions">
        <Button type="submit" variant="primary" disabled={activity !== 'editing'}>
          {activity === 'sending' ? 'Sending…' : texts.submit}
        </Button>
      </div>
    </form>
  );
}

function Attachments({ files, policy, activity }: FeedbackForm) {
  const picker = useRef<HTMLInputElement>(null);
  const disabled = activity !== 'editing';

  function addChosen({ currentTarget: input }: { currentTarget: HTMLInputElement }): void {
    void addFeedbackFiles([...(input.files ?? [])]);
    input.value = '';
  }

  return (
    <section className="feedback-files" aria-label="Attachments (optional)">
      <div>
        <span className="settings-two-lines">
          Attachments (optional)
          <small>
            {policy
              ? `Up to ${policy.maxAttachments} files · ${formatByteSize(policy.maxAttachmentBytes)} per file.`
              : 'Attachment settings will be checked before files are read.'}
          </small>
        </span>
        <Button type="button" size="compact" disabled={disabled} onClick={() => picker.current?.click()}>
          {files.length > 0 ? 'Add files' : 'Upload files'}
        </Button>
        <input ref={picker} type="file" hidden multiple accept={ACCEPTED_FILES} onChange={addChosen} />
      </div>
      <ul aria-label="Attached files" hidden={files.length === 0}>
        {files.map((file) => (
          <li key={file}>
            <span className="settings-two-lines">
              {file.filename}
              <small>{formatByteSize(file.content.length)}</small>
            </span>
            <Button
              type="button"
              variant="quiet"
              size="compact"
              aria-label={`Remove ${file.filename}`}
              onClickCapture={dropSecondPress}
              disabled={disabled}
              onClick={() => {
                removeFeedbackFile(file);
                picker.current?.parentElement?.querySelector('button')?.focus();
              }}
            >
              Remove
            </Button>
          </li>
        ))}
      </ul>
    </section>
  );
}

/** Has the host open the mail program; the page stays where it is. */
function contactSupport(event: Event): void {
  event.preventDefault();
  void window.orvanBrowser?.contactSupport?.('');
}
