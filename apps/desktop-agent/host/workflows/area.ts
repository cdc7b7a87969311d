import type { Host, HostArea } from '../area.ts';
import { createWorkflowRecorder } from './workflow-recorder.ts';

export function create({ areas, shell, bridge: { mainIpc } }: Host): HostArea {
  return {
    connect() {
      const { tabs, windows } = areas;
      const recorder = createWorkflowRecorder(tabs, shell.partitions);
      mainIpc.handle('orvan-workflow-recording:start', async () => ({
        ok: true,
        startUrl: await recorder.start(tabs.selectedIn(windows.workspace.current)),
      }));
      mainIpc.handle('orvan-workflow-recording:stop', async () => ({
        ok: true,
        recording: await recorder.stop(),
      }));
      mainIpc.handle('orvan-workflow-recording:cancel', () => {
        recorder.cancel();
        return { ok: true };
      });
    },
  };
}
