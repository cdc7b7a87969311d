import { expect, it } from 'vitest';
import { createExecutionStatus } from './execution-status.tsx';

it('says how far a recording is as long as there is one, whatever tasks do meanwhile', async () => {
  document.body.innerHTML = '<div id="browser-execution-status-root"></div>';
  const status = createExecutionStatus();
  const text = () => document.querySelector('strong')?.textContent;
  status.setRecordingText('Replay failed', 'A button is missing.');
  status.setFlags({ isWorkflowActive: true });
  status.setText('Working…', '');
  await expect.poll(text).toBe('Replay failed');
  status.setFlags({ isWorkflowActive: false });
  await expect.poll(text).toBe('Working…');
});
