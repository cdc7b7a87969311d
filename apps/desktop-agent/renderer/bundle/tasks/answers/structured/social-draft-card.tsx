/*
 * Draws one draft with its optional image, angle, hashtags and visual note, plus buttons to copy
 * its text and save its image. The image buttons and the note appear only when the post has image
 * data. Saving, revealing and copying are left to the handlers, while the copy button keeps its
 * own short-lived state.
 */
import { Fragment } from 'preact';
import type {
  AnswerContentHandlers,
  SocialPost,
  SocialSection,
} from '../../../../contracts/tasks/answers/structured-result.ts';
import { Button } from '../../../core/controls/button.tsx';
import { DownloadImageButton } from '../download-image-button.tsx';
import { useSettlingState } from '../use-settling-state.ts';

/**
 * Used only when the post's downloadFilename is undefined; an empty name would be kept as it is.
 */
const FILENAME = 'social-draft.png';
const COPIED_MS = 1_400;
const FAILED_MS = 2_400;

export interface SocialDraftCardProps {
  readonly post: SocialPost;
  readonly platform: Pick<SocialSection, 'id' | 'label'>;
  readonly draftNumber: number;
  readonly handlers: AnswerContentHandlers;
}

/** One draft to copy. */
export function SocialDraftCard({ post, platform, draftNumber, handlers }: SocialDraftCardProps) {
  const option = `${platform.label} option ${draftNumber}`;
  const { imageDataUrl, downloadFilename: filename = FILENAME } = post;
  return (
    <article className="social-draft-card" data-social-platform={platform.id}>
      {imageDataUrl && (
        <img className="social-draft-image" src={imageDataUrl} alt={post.imageAltText ?? ''} />
      )}
      <header className="social-draft-head">
        <span>Draft {draftNumber}</span>
        <div className="social-draft-actions">
          {imageDataUrl && (
            <DownloadImageButton
              data-download-social-image={imageDataUrl}
              data-download-filename={filename}
              aria-label={`Download image for ${option}`}
              subject={[post.copyText, imageDataUrl, filename]}
              filename={filename}
              failedMs={FAILED_MS}
              save={() => handlers.saveSocialImage?.(imageDataUrl, filename)}
              reveal={handlers.revealDownload}
            />
          )}
          <CopyButton text={post.copyText} option={option} copy={handlers.copyPost} />
        </div>
      </header>
      {post.angle && <strong>{post.angle}</strong>}
      <p>{withLineBreaks(post.text)}</p>
      {post.hashtags && <p className="social-draft-hashtags">{post.hashtags}</p>}
      {imageDataUrl && post.imageRationale && (
        <p className="social-draft-visual-note">Visual: {post.imageRationale}</p>
      )}
    </article>
  );
}

interface CopyButtonProps {
  readonly text: string;
  readonly option: string;
  readonly copy: AnswerContentHandlers['copyPost'];
}

/**
 * The state is tied to the text through the dependency list. A failure leaves the label at "Copy"
 * and shows only in the title, while success changes the label to "Copied".
 */
function CopyButton({ text, option, copy }: CopyButtonProps) {
  const [state, settle] = useSettlingState<'idle' | 'copied' | 'error'>('idle', [text]);

  async function press(): Promise<void> {
    try {
      // A missing handler is thrown into the same catch as a failed copy, so both end in the error
      // state. Awaiting the copy keeps "Copied" from showing before it has succeeded.
      if (!copy) throw new Error('Nothing copies here.');
      await copy(text);
      settle('copied', COPIED_MS);
    } catch {
      settle('error');
    }
  }

  return (
    <Button
      type="button"
      size="compact"
      data-copy-social-post={text}
      title={state === 'error' ? 'Couldn’t copy' : undefined}
      aria-label={`Copy ${option}`}
      onClick={press}
    >
      {state === 'copied' ? 'Copied' : 'Copy'}
    </Button>
  );
}

/**
 * Puts a break before each line but the first: "a\n\nb" gives a, two breaks, then b. Lines may
 * repeat, so the index is the key.
 */
function withLineBreaks(text: string) {
  return text.split('\n').map((line, index) => (
    <Fragment key={index}>
      {index > 0 && <br />}
      {line}
    </Fragment>
  ));
}
