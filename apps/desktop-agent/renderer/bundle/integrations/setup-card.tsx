import type { ComponentChildren } from 'preact';
import { useState } from 'preact/hooks';
import { listOf, membersOf, textOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { ConnectionSelection } from '#shared/turns/request.ts';
import type { ConnectionSetupHost } from '../../contracts/integrations/connecting.ts';
import type { MessageAction } from '../../contracts/tasks/conversation/conversation.ts';
import { Button } from '../core/controls/button.tsx';
import { Alert, Steps } from './form-parts.tsx';
import { WordpressBlogChoice } from './wordpress/blog-choice.tsx';

export interface ConnectionSetupCardProps {
  readonly action: MessageAction;
  /** Draws the button of one way to connect. What it does runs inside `perform`. */
  readonly renderAction: (
    action: MessageAction,
    perform: (work: () => unknown) => unknown,
  ) => ComponentChildren;
}

let host: ConnectionSetupHost | undefined;

export const connectionSetup = Object.freeze({
  configure(given: ConnectionSetupHost) {
    host = given;
  },
});

/** Stands under the answer of a request that needs a service connected, and runs the request again afterwards. */
export function ConnectionSetupCard({ action, renderAction }: ConnectionSetupCardProps) {
  const [{ isBusy, hasStarted, error }, setState] = useState({ isBusy: false, hasStarted: false, error: '' });
  const setup = membersOf(action.connectionSetup);
  const surface = textOf(action.surface);
  const { taskId, turnId } = membersOf(setup.owner);
  const owner = { taskId: textOf(taskId), turnId: textOf(turnId) };
  const steps = listOf(setup.steps).map(textOf);
  const ways: MessageAction[] = listOf(setup.actions).map((way) => ({
    ...membersOf(way),
    surface,
    primary: false,
  }));
  const main = ways.find((way) => way.action === 'connect_mcp' || way.action === 'open_integrations');
  const others = main ? ways.filter((way) => way !== main) : [];
  const needsBlog = setup.integration === 'wordpress';
  const title = main || needsBlog ? `Connect ${setup.label}` : `Use ${setup.label} website`;

  async function perform(work: () => unknown): Promise<void> {
    if (isBusy) return;
    const tell = (text: string, started = hasStarted) =>
      setState({ isBusy: false, hasStarted: started, error: text });
    if (!host?.isCurrent(owner, surface))
      return tell('Return to the original request to continue connecting.');
    setState({ isBusy: true, hasStarted, error: '' });
    try {
      await work();
      tell('', true);
    } catch (failure) {
      tell(errorMessage(failure) || 'Could not connect. Try again.');
    }
  }

  const resume = (selection?: ConnectionSelection) =>
    host?.resume(owner, textOf(action.command), surface, selection);

  return (
    <section className="connection-box connection-setup-card" aria-label={title} aria-busy={isBusy}>
      <strong>{title}</strong>
      <p>
        {main || needsBlog
          ? 'Connect your account to continue this request.'
          : 'Continue using your signed-in website.'}
      </p>
      {needsBlog ? (
        <WordpressBlogChoice
          owner={owner}
          requestedStatus={setup.requestedStatus}
          refused={setup.refused}
          isBusy={isBusy}
          isCurrent={() => host?.isCurrent(owner, surface) ?? false}
          perform={perform}
          resume={resume}
          renderAction={(way) => renderAction({ ...way, surface }, perform)}
        />
      ) : (
        <>
          {steps.length > 0 && <Steps steps={steps} />}
          <div className="connection-buttons">
            {(main ? [main] : ways).map((way, index) =>
              renderAction({ ...way, primary: index === 0 && !hasStarted }, perform),
            )}
          </div>
          {others.length > 0 && (
            <details>
              <summary>Other ways</summary>
              <div className="connection-buttons">{others.map((way) => renderAction(way, perform))}</div>
            </details>
          )}
          {hasStarted && (
            <>
              <p>
                When you’ve finished connecting, continue here. Access will be checked before your task
                resumes.
              </p>
              <Button
                type="button"
                variant="primary"
                disabled={isBusy}
                onClick={() => perform(() => resume())}
              >
                Continue request
              </Button>
            </>
          )}
        </>
      )}
      <small>You’ll review and approve any final changes separately.</small>
      <Alert text={error} />
    </section>
  );
}
