import { formAssistancePatch, formAssistanceSettings } from '#shared/autofill/form-assistance.ts';
import type { AreaPreferences } from '../app/preferences/preference-keys.ts';
import type { Host, HostArea } from '../area.ts';

export const preferences = { switches: { formAutofillEnabled: true } } satisfies AreaPreferences;

export function create({ areas, bridge, preferences }: Host): HostArea {
  const currentSettings = () => formAssistanceSettings(preferences.readUiPreferences());

  return {
    connect() {
      bridge.mainIpc.handle('orvan-forms:preferences', currentSettings);
      bridge.mainIpc.handle('orvan-forms:update-preferences', (_caller, input) => {
        const patch = formAssistancePatch(input);
        const refusesPasswords = input.enabled === false || input.savedPasswordFilling === false;
        const refusesUploads = input.enabled === false || input.documentUploads === false;
        // Nobody is introduced to what they have just refused.
        const saved = preferences.writeSwitches({
          ...patch,
          ...(refusesPasswords && { passwordManagerIntroductionSeen: true }),
        });
        if (!saved) throw new Error('Could not save form preferences.');
        areas.passwords.settingsChanged();
        if (refusesUploads) areas.documents.cancelUpload();
        return currentSettings();
      });
    },
  };
}
