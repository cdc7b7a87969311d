import type { AreaContract, Done } from '../contracts/area-contract.ts';

export interface VoiceContract extends AreaContract {
  methods: {
    getDictationSettings(): DictationSettings;
    setDictationEnabled(enabled: boolean): DictationSettings & Done;
    openDictationAccessibilitySettings(): Done;
    restartForDictationPermission(): Done;
    getWakeWordSettings(): VoiceSwitch;
    setWakeWordEnabled(enabled: boolean): VoiceSwitch & Done;
  };
  events: {
    dictationStatus: DictationSettings;
    wakeWordStatus: VoiceSwitch;
  };
}

/** How something that listens stands. */
export interface VoiceSwitch {
  readonly available: boolean;
  readonly enabled: boolean;
  readonly status: string;
  readonly message?: string;
}

export interface DictationSettings extends VoiceSwitch {
  /** The label of its keys. */
  readonly shortcut?: string;
  readonly recoveryAction?: 'open_accessibility' | 'restart' | null;
}
