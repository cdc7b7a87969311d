// A fault that the compiler must refuse. Nothing runs this file: it fails the type check when it gets through.
import type { MainIpc } from './main-ipc.ts';

export const answer = (ipc: MainIpc) =>
  // @ts-expect-error: a member that the contract doesn't know, so that a canceled download would look like a failed one
  ipc.handle('orvan-documents:file', () => ({ ok: false, cancelled: true }));
