// The two cards under an answer about Codex: setting it up, and carrying its conversation over to the editor.
import { useLayoutEffect, useState } from 'preact/hooks';

import { membersOf, textOf } from '#shared/checks.ts';
import { type CodexStatus, isCodexSession } from '#shared/integrations/codex.ts';
import type { CodexSetupHandlers, SetupRequest } from '../../../contracts/providers/setup.ts';
import type { MessageAction } from '../../../contracts/tasks/conversation/conversation.ts';
import { copyText } from '../../../page/utilities/copy-text.ts';
import { Button } from '../../core/controls/button.tsx';
import { feature } from '../../core/registry.ts';
import { codexResumeCommand } from './actions/codex-resume-command.ts';
import './codex-cards.css';

const POLL_MS = 2000;
const STATUS_LINES: Readonly<Record<string, string>> = {
  connected: 'Connected',
  waiting: 'Waiting for sign-in',
  unavailable: 'Connection unavailable',
  unknown: 'Checking connection…',
};
const SIGN_IN_LABELS: Readonly<Record<string, string>> = {
  waiting: 'Open sign-in',
  unavailable: 'Retry connection',
};

async function askCodex({ request }: CodexSetupHandlers, what: 'status' | 'connect'): Promise<CodexStatus> {
  const reply = await (await request(`/api/codex/${what}`, { method: 'POST', body: {} })).json();
  if (!reply.ok) throw new Error(textOf(membersOf(reply).message) || 'Codex could not connect. Try again.');
  return reply;
}

const wordsOf = (error: unknown) => textOf(membersOf(error).message) || 'Try connecting again.';

export function CodexSetupCard({ action }: { readonly action: MessageAction }) {
  const setup = membersOf(action.nativeSetup);
  const asked: SetupRequest = {
    owner: membersOf(setup.owner),
    command: textOf(action.command),
    surface: textOf(action.surface),
  };
  const [isExpanded, setExpanded] = useState(false);
  const [state, setState] = useState(textOf(setup.state) || 'unknown');
  const [cwd, setCwd] = useState(textOf(setup.cwd));
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState('');
  const handlers = feature('codexSetup').handlers();
  const isCurrent = () => handlers?.isCurrent(asked) === true;
  const isConnected = state === 'connected';

  useLayoutEffect(() => {
    let isWanted = true;
    let timer: ReturnType<typeof setTimeout> | undefined;
    async function poll(): Promise<void> {
      if (!handlers || !isCurrent()) return;
      const told = await askCodex(handlers, 'status').then(
        (status) => ({ ...status, error: '' }),
        (failure) => ({ state: 'unavailable', error: wordsOf(failure) }),
      );
      if (!isWanted) return;
      setState(told.state);
      setError(told.error);
      if (told.state === 'waiting') timer = setTimeout(poll, POLL_MS);
    }
    void poll();
    return () => {
      isWanted = false;
      clearTimeout(timer);
    };
  }, [isExpanded, state === 'waiting']);

  const guarded = (work: (handlers: CodexSetupHandlers) => Promise<unknown>) => async () => {
    if (isBusy || !handlers || !isCurrent())
      return setError('Return to the original request to continue setup.');
    setBusy(true);
    setError('');
    await work(handlers).catch((failure) => setError(wordsOf(failure)));
    setBusy(false);
  };
  const signIn = guarded(async (given) => {
    const status = await askCodex(given, 'connect');
    if (!isCurrent()) return;
    setState(status.state);
    if (status.authorizationUrl) await given.openAuthorization(status.authorizationUrl);
  });
  const chooseRepository = guarded(async (given) => {
    const chosen = await given.chooseRepository();
    if (chosen?.ok === false && chosen.message) throw new Error(chosen.message);
    if (chosen?.ok && isCurrent()) setCwd(chosen.cwd);
  });
  const chooseLabel = cwd ? 'Change repository' : 'Choose repository';

  if (!isExpanded) {
    const expand = () => {
      setExpanded(true);
      if (isConnected) void chooseRepository();
      // Opening asks again: until the answer, what was known before may no longer hold.
      else if (isCurrent()) setState('unknown');
    };
    return (
      <Button type="button" onClick={expand}>
        {isConnected ? chooseLabel : 'Connect Codex'}
      </Button>
    );
  }
  return (
    <section className="ui-card codex-card" aria-label="Connect Codex">
      <header>
        <strong>Codex</strong>
        <small role="status">{STATUS_LINES[state] ?? 'Sign-in required'}</small>
      </header>
      {isConnected ? (
        <>
          <p>Choose the local repository for this request.</p>
          {cwd && <code title={cwd}>{cwd}</code>}
          <div className="codex-card-buttons">
            <Button type="button" disabled={isBusy} onClick={chooseRepository}>
              {chooseLabel}
            </Button>
            <Button
              type="button"
              variant="primary"
              disabled={isBusy || !cwd}
              onClick={guarded(({ resume }) => resume(asked, cwd))}
            >
              Continue task
            </Button>
          </div>
          <small>You’ll review and approve the task before Codex runs.</small>
        </>
      ) : (
        <>
          <p>Sign in with your OpenAI account to use Codex on this device.</p>
          {state === 'unavailable' && (
            <>
              <small>
                Codex is a program of its own. If you don’t have it yet, install it in a terminal:
              </small>
              <code>npm install -g @openai/codex</code>
            </>
          )}
          <div className="codex-card-buttons">
            {/* Keyed, so that a press meant for it never lands on the repository button that replaces it. */}
            <Button key="sign-in" type="button" variant="primary" disabled={isBusy} onClick={signIn}>
              {SIGN_IN_LABELS[state] ?? 'Sign in to Codex'}
            </Button>
          </div>
        </>
      )}
      {error && <small role="alert">{error}</small>}
    </section>
  );
}

export function CodexHandoff({ action }: { readonly action: MessageAction }) {
  const [isOpening, setOpening] = useState(false);
  const [told, tell] = useState<{ status?: string; error?: string }>({});
  const host = window.orvanBrowser;
  const handoff = membersOf(action.handoff);
  const session = { taskId: handoff.taskId, threadId: handoff.threadId };
  const command = codexResumeCommand(handoff, host?.platform);

  async function open(): Promise<void> {
    if (!isCodexSession(session)) return;
    setOpening(true);
    tell({});
    const reply = await host?.openCodexInVSCode?.(session).catch(() => undefined);
    setOpening(false);
    const status =
      'Check VS Code for an Open URI confirmation and allow it to open this conversation. If it does not open, use the resume command.';
    if (!reply) tell({ error: 'VS Code could not open this session. Use the resume command below.' });
    else tell(reply.ok ? { status } : { error: reply.message || 'VS Code could not open this session.' });
  }

  const copy = () =>
    copyText(command).then(
      () =>
        tell({
          status: 'Resume command copied. Run it in the VS Code terminal to continue this conversation.',
        }),
      () => tell({ error: 'Could not copy. Select and copy the command below.' }),
    );

  return (
    <div className="codex-card">
      <div className="codex-card-buttons">
        <Button type="button" variant="primary" disabled={isOpening} onClick={open}>
          {isOpening ? 'Opening VS Code…' : 'Open in VS Code'}
        </Button>
        {command && (
          <Button type="button" onClick={copy}>
            Copy resume command
          </Button>
        )}
      </div>
      {told.status && <small role="status">{told.status}</small>}
      {told.error && <small role="alert">{told.error}</small>}
      {command && (
        <details>
          <summary>Continue in {host?.platform === 'win32' ? 'PowerShell' : 'terminal'}</summary>
          <code>{command}</code>
          <small>Requires Codex CLI and the same local Codex session storage.</small>
        </details>
      )}
    </div>
  );
}
