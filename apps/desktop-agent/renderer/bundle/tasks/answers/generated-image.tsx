import { useEffect, useState } from 'preact/hooks';
import { membersOf, textOf } from '#shared/checks.ts';
import type { ConversationHandlers } from '../../../contracts/tasks/conversation/conversation.ts';
import { Button } from '../../core/controls/button.tsx';
import './generated-image.css';

const IMAGE_ALT = 'Generated image';

type ImageHandlers = Pick<
  ConversationHandlers,
  'loadGeneratedImage' | 'saveGeneratedImage' | 'revealDownload'
>;

export interface GeneratedImageProps {
  readonly assetId: string;
  readonly width?: number | null;
  readonly height?: number | null;
  readonly filename?: string;
  readonly handlers: ImageHandlers;
}

type Download =
  | { readonly status: 'idle' | 'pending' | 'error' }
  | { readonly status: 'saved'; readonly path: string; readonly filename: string };

/** An image that the agent made, with a way to keep it. */
export function GeneratedImage(props: GeneratedImageProps) {
  return <Figure key={props.assetId} {...props} />;
}

function Figure({ assetId, width, height, filename = 'generated-image.png', handlers }: GeneratedImageProps) {
  const image = useGeneratedImage(assetId, handlers.loadGeneratedImage);
  if (image === 'missing') {
    return (
      <p className="generated-image-missing" role="status">
        This image is no longer available on this device.
      </p>
    );
  }
  const size = { width: width ?? undefined, height: height ?? undefined };
  const aspectRatio = width && height ? `${width} / ${height}` : undefined;
  return (
    <figure className="generated-image" aria-busy={image === 'loading'}>
      {image === 'loading' ? (
        <div className="generated-image-placeholder" style={{ aspectRatio }} />
      ) : (
        <>
          <img src={`data:image/png;base64,${image}`} alt={IMAGE_ALT} {...size} />
          <DownloadButton base64={image} filename={filename} handlers={handlers} />
        </>
      )}
    </figure>
  );
}

/** The image as base64, or where it is instead. */
function useGeneratedImage(
  assetId: string,
  load: ImageHandlers['loadGeneratedImage'],
): 'loading' | 'missing' | (string & {}) {
  const [image, setImage] = useState('loading');
  useEffect(() => {
    let isCurrent = true;
    const show = (answer: unknown) => {
      const { ok, mimeType, imageBase64 } = membersOf(answer);
      const isImage = ok === true && mimeType === 'image/png';
      if (isCurrent) setImage((isImage && textOf(imageBase64)) || 'missing');
    };
    setImage('loading');
    Promise.resolve(load?.(assetId)).then(show, show);
    return () => {
      isCurrent = false;
    };
  }, [assetId, load]);
  return image;
}

function DownloadButton({
  base64,
  filename,
  handlers,
}: Pick<GeneratedImageProps, 'handlers'> & Record<'base64' | 'filename', string>) {
  const [download, setDownload] = useState<Download>({ status: 'idle' });

  async function press(): Promise<void> {
    if (download.status === 'pending') return;
    if (download.status === 'saved') return handlers.revealDownload?.(download.path);
    setDownload({ status: 'pending' });
    const bytes = Uint8Array.from(atob(base64), (character) => character.charCodeAt(0));
    const answer = await handlers.saveGeneratedImage?.(bytes, filename).catch(() => null);
    const saved = membersOf(answer);
    const path = saved.ok === true && textOf(saved.path);
    setDownload(
      path ? { status: 'saved', path, filename: textOf(saved.filename) || filename } : { status: 'error' },
    );
  }

  const isSaved = download.status === 'saved';
  const labels = {
    idle: 'Download image',
    pending: 'Saving…',
    saved: 'Show in Finder',
    error: 'Try download again',
  };
  return (
    <Button
      type="button"
      size="compact"
      className="generated-image-download"
      disabled={download.status === 'pending'}
      aria-label={isSaved ? `Saved ${download.filename} to Downloads. Show in Finder` : undefined}
      title={
        isSaved
          ? `Saved to Downloads as ${download.filename}`
          : download.status === 'error'
            ? 'Couldn’t save image'
            : undefined
      }
      onClick={press}
    >
      {labels[download.status]}
    </Button>
  );
}
