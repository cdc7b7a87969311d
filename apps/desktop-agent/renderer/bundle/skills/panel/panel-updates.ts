import { useRef, useState } from 'preact/hooks';
import { errorMessage } from '#shared/coded-error.ts';
import type { AgentPanelField, PanelDescriptor } from '../../../contracts/skills/agent-preferences.ts';

const FAILED = 'Could not update your preferences. Please retry.';

export type PanelUpdates = ReturnType<typeof usePanelUpdates>;

/** The one road of everything that the user changes in the panel: one change at a time, and none while it rests. */
export function usePanelUpdates(isDisabled: boolean) {
  const isRunning = useRef(false);
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState('');

  return {
    isBusy,
    error,
    isBlocked: isBusy || isDisabled,
    clearError: () => setError(''),
    /** True when the change was made. */
    async run(change: () => unknown): Promise<boolean> {
      if (isRunning.current || isDisabled) return false;
      isRunning.current = true;
      setBusy(true);
      setError('');
      try {
        await change();
        return true;
      } catch (failure) {
        setError(errorMessage(failure) || FAILED);
        return false;
      } finally {
        isRunning.current = false;
        setBusy(false);
      }
    },
  };
}

export interface FieldProps {
  readonly field: AgentPanelField;
  readonly panel: PanelDescriptor;
  readonly updates: PanelUpdates;
}
