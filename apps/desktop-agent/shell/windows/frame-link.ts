import type { EngineConnection, EngineSession, Payload } from '../engine/connection.ts';
import { createEmitter } from '../engine/emitter.ts';
import { shellError } from '../engine/errors.ts';
import type { Off } from '../types/index.ts';
import type { FrameCommands, FrameReport } from './frame-page.in-page.ts';

/** The document that holds a window's views, seen from the host. */
export interface FrameLink {
  readonly targetId: string;
  readonly session: EngineSession;
  command<Name extends keyof FrameCommands>(
    name: Name,
    ...args: Parameters<FrameCommands[Name]>
  ): Promise<void>;
  call<Args extends unknown[], Result>(
    script: (...args: Args) => Result,
    ...args: Args
  ): Promise<Awaited<Result>>;
  onReport(listener: (report: FrameReport) => void): Off;
}

const BINDING = 'shellReport';

export async function linkFramePage(connection: EngineConnection, targetId: string): Promise<FrameLink> {
  const { sessionId } = await connection.root.send('Target.attachToTarget', { targetId, flatten: true });
  const session = connection.session(sessionId);
  const reports = createEmitter<{ report: FrameReport }>();
  session.on('Runtime.bindingCalled', ({ name, payload }: Payload<'Runtime.bindingCalled'>) => {
    if (name === BINDING) reports.emit('report', JSON.parse(payload));
  });

  async function run(expression: string): Promise<unknown> {
    // As a gesture: only a page that was used may ask back before it is closed, and may go full screen.
    const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
      expression,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    });
    if (exceptionDetails)
      throw shellError('failed', exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  }

  const ready = new Promise<void>((resolve) => {
    const off = reports.on('report', (report) => {
      if (report.kind !== 'ready') return;
      off();
      resolve();
    });
  });
  const [, , , alreadyThere] = await Promise.all([
    session.send('Page.enable'),
    session.send('Runtime.enable'),
    session.send('Runtime.addBinding', { name: BINDING }),
    // Before the document there is nothing to ask; it tells when it is there.
    run('Boolean(globalThis.shellFrame)').catch(() => false),
  ]);
  if (!alreadyThere) await Promise.race([ready, session.gone]);

  return Object.freeze({
    targetId,
    session,
    onReport: (listener: (report: FrameReport) => void) => reports.on('report', listener),
    async command<Name extends keyof FrameCommands>(name: Name, ...args: Parameters<FrameCommands[Name]>) {
      await run(`shellFrame.${name}(${args.map((arg) => JSON.stringify(arg)).join()})`);
    },
    call<Args extends unknown[], Result>(script: (...args: Args) => Result, ...args: Args) {
      const list = args.map((arg) => JSON.stringify(arg) ?? 'undefined').join();
      return run(`(${script})(${list})`) as Promise<Awaited<Result>>;
    },
  });
}
