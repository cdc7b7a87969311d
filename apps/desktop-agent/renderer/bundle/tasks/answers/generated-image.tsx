import { useEffect, useState } from 'preact/hooks';
import { membersOf, textOf } from '#shared/checks.ts';
import type { ConversationHandlers } from '../../../contracts/tasks/conversation/conversation.ts';
import { DownloadImageButton } from './download-image-button.tsx';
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
          <DownloadImageButton
            className="generated-image-download"
            subject={[image]}
            filename={filename}
            save={() => handlers.saveGeneratedImage?.(bytesOf(image), filename)}
            reveal={handlers.revealDownload}
          />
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

const bytesOf = (base64: string) => Uint8Array.from(atob(base64), (character) => character.charCodeAt(0));
