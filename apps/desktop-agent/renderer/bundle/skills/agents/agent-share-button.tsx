import { Check, Share } from 'lucide-preact';
import { useEffect, useState } from 'preact/hooks';
import { Button } from '../../core/controls/button.tsx';
import { feature } from '../../core/registry.ts';

const COPIED_MS = 2000;

interface AgentShareButtonProps {
  readonly id: string;
  readonly name?: string;
  readonly disabled?: boolean;
  readonly compact?: boolean;
}

/** Copies the link under which everyone finds a published agent. */
export function AgentShareButton({ id, name = 'this agent', disabled, compact }: AgentShareButtonProps) {
  const [isCopied, setCopied] = useState(false);
  useEffect(() => {
    if (!isCopied) return undefined;
    const timer = setTimeout(() => setCopied(false), COPIED_MS);
    return () => clearTimeout(timer);
  }, [isCopied]);

  const invitation = `Copy a link to share ${name}`;
  const button = {
    type: 'button',
    disabled,
    'aria-label': isCopied ? `${name} link copied` : invitation,
    title: isCopied ? 'Link copied' : invitation,
    onClick: () =>
      void feature('personalAgents')
        .sharePublished(id)
        .then(
          () => setCopied(true),
          () => {},
        ),
  } as const;
  if (!compact) return <Button {...button}>{isCopied ? 'Copied' : 'Share'}</Button>;
  const Icon = isCopied ? Check : Share;
  return (
    <button {...button} className="ui-icon-button agent-share">
      <Icon size={16} aria-hidden="true" />
    </button>
  );
}
