import { Fragment } from 'preact';
import type {
  AnswerContentHandlers,
  SocialPost,
  SocialSection,
} from '../../../../contracts/tasks/answers/structured-result.ts';
import { Button } from '../../../core/controls/button.tsx';
import { useSettlingState } from './use-settling-state.ts';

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
  return (
    <article className="social-draft-card" data-social-platform={platform.id}>
      {post.imageDataUrl && (
        <img className="social-draft-image" src={post.imageDataUrl} alt={post.imageAltText ?? ''} />
      )}
      <header className="social-draft-head">
        <span>Draft {draftNumber}</span>
        <div className="social-draft-actions">
          {post.imageDataUrl && <DownloadButton post={post} option={option} handlers={handlers} />}
          <CopyButton text={post.copyText} option={option} copy={handlers.copyPost} />
        </div>
      </header>
      {post.angle && <strong>{post.angle}</strong>}
      <p>{withLineBreaks(post.text)}</p>
      {post.hashtags && <p className="social-draft-hashtags">{post.hashtags}</p>}
      {post.imageDataUrl && post.imageRationale && (
        <p className="social-draft-visual-note">Visual: {post.imageRationale}</p>
      )}
    </article>
  );
}

type Download =
  | { readonly status: 'idle' | 'pending' | 'error' }
  | { readonly status: 'saved'; readonly path: string; readonly filename: string };

const IDLE: Download = { status: 'idle' };

const DOWNLOAD_LABELS: Readonly<Record<Download['status'], string>> = {
  idle: 'Download image',
  pending: 'Saving…',
  saved: 'Show in Finder',
  error: 'Try download again',
};

interface DownloadButtonProps {
  readonly post: SocialPost;
  readonly option: string;
  readonly handlers: AnswerContentHandlers;
}

function DownloadButton({ post, option, handlers }: DownloadButtonProps) {
  const { imageDataUrl = '', downloadFilename = FILENAME } = post;
  const content = [post.copyText, imageDataUrl, downloadFilename];
  const [download, settle] = useSettlingState<Download>(IDLE, content);

  async function press(): Promise<void> {
    if (download.status === 'pending') return;
    if (download.status === 'saved') return handlers.revealDownload?.(download.path);
    settle({ status: 'pending' });
    const saved = await handlers.saveSocialImage?.(imageDataUrl, downloadFilename).catch(() => null);
    if (!saved?.ok || !saved.path) return settle({ status: 'error' }, FAILED_MS);
    settle({ status: 'saved', path: saved.path, filename: saved.filename || downloadFilename });
  }

  const isSaved = download.status === 'saved';
  return (
    <Button
      type="button"
      size="compact"
      disabled={download.status === 'pending'}
      data-download-social-image={imageDataUrl}
      data-download-filename={downloadFilename}
      title={
        isSaved
          ? `Saved to Downloads as ${download.filename}`
          : download.status === 'error'
            ? 'Couldn’t save image'
            : undefined
      }
      aria-label={
        isSaved ? `Saved ${download.filename} to Downloads. Show in Finder` : `Download image for ${option}`
      }
      onClick={press}
    >
      {DOWNLOAD_LABELS[download.status]}
    </Button>
  );
}

interface CopyButtonProps {
  readonly text: string;
  readonly option: string;
  readonly copy: AnswerContentHandlers['copyPost'];
}

function CopyButton({ text, option, copy }: CopyButtonProps) {
  const [state, settle] = useSettlingState<'idle' | 'copied' | 'error'>('idle', [text]);

  async function press(): Promise<void> {
    try {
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

function withLineBreaks(text: string) {
  return text.split('\n').map((line, index) => (
    <Fragment key={index}>
      {index > 0 && <br />}
      {line}
    </Fragment>
  ));
}
