import type { CommandLine } from '#shell/types/index.ts';

const PAYLOAD_TYPE_TRIAL = 'WebRTC-SdpBundlePayloadTypeCollisionCheck';

/** Turns off the engine's features that don't suit our pages. What the switches hold already stays. */
export function configureNativeBrowserFeatures(commandLine: CommandLine, engineVersion: string): void {
  addToList(commandLine, 'disable-blink-features', 'DocumentPictureInPictureAPI');
  addToList(commandLine, 'disable-features', 'ShowHudDisplayForPausedPages');
  if (Number.parseInt(engineVersion, 10) === 150) disableFieldTrial(commandLine, PAYLOAD_TYPE_TRIAL);
}

function addToList(commandLine: CommandLine, name: string, feature: string): void {
  const features = [...commandLine.get(name).split(','), feature].map((one) => one.trim()).filter(Boolean);
  commandLine.set(name, [...new Set(features)].join(','));
}

/**
 * Switches a field trial of the engine off. The switch lists trials as `name/group/`; a star before a name
 * activates it at once.
 */
function disableFieldTrial(commandLine: CommandLine, trial: string): void {
  const others = [...commandLine.get('force-fieldtrials').matchAll(/([^/]+)\/([^/]+)/g)]
    .filter(([, name]) => name?.replace(/^\*/, '') !== trial)
    .map(([pair]) => pair);
  commandLine.set('force-fieldtrials', `${[...others, trial, 'Disabled'].join('/')}/`);
}
