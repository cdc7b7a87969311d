import type { ComponentChildren } from 'preact';
import { useEffect, useState } from 'preact/hooks';
import { isOneOf } from '#shared/checks.ts';
import type { WordpressConnection } from '#shared/publishing/contract.ts';
import type { TurnOwner } from '#shared/turns/execution.ts';
import type { ConnectionSelection } from '#shared/turns/request.ts';
import type { MessageAction } from '../../../contracts/tasks/conversation/conversation.ts';
import { Button } from '../../core/controls/button.tsx';
import { unsentForms } from '../../core/unsent-fields.ts';
import { broadcastConnectionsChanged } from '../connections-changed.ts';
import { Alert } from '../form-parts.tsx';
import { UNSENT_BLOG, WordpressConnectionForm } from './blog-form.tsx';
import { taskTurnDedupeKey, useConnectionSetupDraft } from './setup-draft.ts';

export interface WordpressBlogChoiceProps {
  readonly owner: TurnOwner;
  /** What the request has said already. */
  readonly requestedStatus: unknown;
  /** The id of the blog that has just turned its saved sign-in down. */
  readonly refused?: unknown;
  readonly isBusy: boolean;
  readonly isCurrent: () => boolean;
  readonly perform: (work: () => unknown) => unknown;
  readonly resume: (selection: ConnectionSelection) => unknown;
  readonly renderAction: (action: MessageAction) => ComponentChildren;
}

const STATUSES = ['draft', 'publish'] as const;
const HOSTINGS = [
  ['wordpress_com', 'WordPress.com', 'A site managed on WordPress.com'],
  ['self_hosted', 'My own WordPress site', 'Hosted on your server or another hosting provider'],
] as const;

/** Asks which blog a post is for, and whether it is to be public, before the post is reviewed. */
export function WordpressBlogChoice(props: WordpressBlogChoiceProps) {
  const { owner, requestedStatus, refused, isBusy, isCurrent, perform, resume, renderAction } = props;
  const asked = isOneOf(requestedStatus, STATUSES) ? requestedStatus : '';
  const choice = useConnectionSetupDraft(taskTurnDedupeKey('wordpress', 'selection', owner), {
    status: asked as string,
    hosting: '',
    selected: '',
  });
  const { status, selected } = choice.values;
  const [blogs, setBlogs] = useState<readonly WordpressConnection[]>([]);
  const refusing = blogs.find(({ id }) => id === refused);
  const hosting = choice.values.hosting || (!selected && refusing?.hosting) || '';
  const [error, setError] = useState('');

  async function load(): Promise<void> {
    try {
      const { connections } = await window.OrvanApi.json('/api/publishing/wordpress/connections');
      if (!isCurrent()) return;
      setBlogs(connections);
      setError('');
    } catch {
      setError('Could not load your blogs. Try again.');
      throw new Error('Could not load your blogs. Try again.');
    }
  }
  useEffect(() => void load().catch(() => undefined), []);
  useEffect(() => void showBegun(), []);

  /** Shows the form to who had begun to fill it in before a restart. */
  async function showBegun(): Promise<void> {
    const typed = await unsentForms.read(UNSENT_BLOG);
    if (!hosting && !selected && Object.keys(typed).length > 0) choice.update({ hosting: 'self_hosted' });
  }

  async function connected({ id }: WordpressConnection): Promise<void> {
    broadcastConnectionsChanged();
    if (!isCurrent()) return;
    await load();
    choice.update({ selected: id, hosting: '' });
  }

  const chosenStatus = isOneOf(status, STATUSES) ? status : null;
  const selection = {
    connectionId: selected || null,
    hosting: hosting === 'wordpress_com' ? hosting : null,
    status: chosenStatus,
  } as const;
  const isHosted = hosting === 'wordpress_com';
  const another = blogs.length > 0 ? 'Or connect another blog:' : 'Where is your WordPress blog hosted?';
  return (
    <>
      <div className="connection-buttons">
        {blogs.map(({ id, label, siteUrl, siteId }) => (
          <Choice
            key={id}
            label={label}
            detail={[siteUrl ?? siteId, id === refused && 'refused the last sign-in']
              .filter(Boolean)
              .join(' – ')}
            isOn={id === selected}
            disabled={isBusy}
            onClick={() => choice.update({ selected: id, hosting: '' })}
          />
        ))}
      </div>
      {error && (
        <>
          <Alert text={error} />
          <Button type="button" disabled={isBusy} onClick={() => perform(load)}>
            Retry loading blogs
          </Button>
        </>
      )}
      <p>{refusing ? `Connect ${refusing.label} again, or another blog:` : another}</p>
      <div className="connection-buttons">
        {HOSTINGS.map(([value, label, detail]) => (
          <Choice
            key={value}
            label={label}
            detail={detail}
            isOn={value === hosting}
            disabled={isBusy}
            onClick={() => choice.update({ hosting: value, selected: '' })}
          />
        ))}
      </div>
      {hosting === 'self_hosted' && (
        <WordpressConnectionForm
          key={refusing?.id}
          initialFields={refusing}
          disabled={isBusy}
          draftScope={taskTurnDedupeKey('wordpress', 'site', owner)}
          onConnected={connected}
        />
      )}
      {isHosted && (
        <>
          <p>Authorize your WordPress.com account through Connections, then return here to continue.</p>
          {renderAction({
            label: 'Connect WordPress.com',
            action: 'connect_mcp',
            provider: 'wordpress',
            connectionSelection: { hosting: 'wordpress_com', status: chosenStatus },
          })}
        </>
      )}
      {!asked && selected && (
        <fieldset className="connection-buttons connection-choices" aria-label="Post status">
          <Choice
            label="Save as a draft"
            isOn={status === 'draft'}
            disabled={isBusy}
            onClick={() => choice.update({ status: 'draft' })}
          />
          <Choice
            label="Publish as a public post"
            isOn={status === 'publish'}
            disabled={isBusy}
            onClick={() => choice.update({ status: 'publish' })}
          />
        </fieldset>
      )}
      {(selected || isHosted) && (
        <Button
          type="button"
          variant="primary"
          disabled={isBusy || (selected !== '' && !chosenStatus)}
          onClick={() => perform(() => resume(selection))}
        >
          Continue to review
        </Button>
      )}
    </>
  );
}

interface ChoiceProps {
  readonly label: string;
  readonly detail?: string;
  readonly isOn: boolean;
  readonly disabled: boolean;
  readonly onClick: () => unknown;
}

function Choice({ label, detail, isOn, disabled, onClick }: ChoiceProps) {
  return (
    <Button
      type="button"
      className="connection-choice"
      aria-pressed={isOn}
      disabled={disabled}
      onClick={() => void onClick()}
    >
      <span>{label}</span>
      {detail && <small>{detail}</small>}
    </Button>
  );
}
