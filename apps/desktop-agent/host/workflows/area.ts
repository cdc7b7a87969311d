import type { Host, HostArea } from '../area.ts';
import { isFilledIn } from '../tabs/contract.ts';
import { createWorkflowRecorder } from './workflow-recorder.ts';

export function create({ areas, shell, bridge: { mainIpc, events } }: Host): HostArea {
  return {
    listeners: { 'orvan-workflows:changed': () => events.pushToAll('orvan-workflow:changed') },
    connect() {
      const { tabs, windows } = areas;
      const recorder = createWorkflowRecorder(tabs, shell.partitions);
      mainIpc.handle('orvan-workflow-recording:start', async () => {
        const tab = tabs.selectedIn(windows.workspace.current);
        const startUrl = await recorder.start(tab);
        return { ok: true, startUrl, isFilledIn: tab !== undefined && (await isFilledIn(tab)) };
      });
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
