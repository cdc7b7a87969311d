import { membersOf, textOf } from '#shared/checks.ts';
import { Button, type ButtonProps } from '../../core/controls/button.tsx';
import { useSettlingState } from './use-settling-state.ts';

export interface DownloadImageButtonProps extends Omit<ButtonProps, 'onClick'> {
  /** What the picture is known by. Another one begins anew. */
  readonly subject: readonly unknown[];
  readonly filename: string;
  readonly save: () => Promise<unknown> | undefined;
  readonly reveal: ((path: string) => unknown) | undefined;
  /** How long it tells that saving has failed; until the next press without it. */
  readonly failedMs?: number;
}

type Download =
  | { readonly status: 'idle' | 'pending' | 'error' }
  | { readonly status: 'saved'; readonly path: string; readonly filename: string };

const IDLE: Download = { status: 'idle' };

const LABELS: Readonly<Record<Download['status'], string>> = {
  idle: 'Download image',
  pending: 'Saving…',
  saved: 'Show in Finder',
  error: 'Try download again',
};

/** Saves a picture to Downloads, and then shows where it is. */
export function DownloadImageButton(props: DownloadImageButtonProps) {
  const { subject, filename, save, reveal, failedMs, 'aria-label': label, ...button } = props;
  const [download, settle] = useSettlingState<Download>(IDLE, subject);

  async function press(): Promise<void> {
    if (download.status === 'pending') return;
    if (download.status === 'saved') return void reveal?.(download.path);
    settle({ status: 'pending' });
    const saved = membersOf(await save()?.catch(() => null));
    const path = saved.ok === true && textOf(saved.path);
    if (path) settle({ status: 'saved', path, filename: textOf(saved.filename) || filename });
    else settle({ status: 'error' }, failedMs);
  }

  const savedAs = download.status === 'saved' ? download.filename : '';
  const failure = download.status === 'error' ? 'Couldn’t save image' : undefined;
  return (
    <Button
      {...button}
      type="button"
      size="compact"
      disabled={download.status === 'pending'}
      title={savedAs ? `Saved to Downloads as ${savedAs}` : failure}
      aria-label={savedAs ? `Saved ${savedAs} to Downloads. Show in Finder` : label}
      onClick={press}
    >
      {LABELS[download.status]}
    </Button>
  );
}
