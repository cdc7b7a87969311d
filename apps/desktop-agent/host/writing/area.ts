import { randomUUID } from 'node:crypto';
import { join } from 'node:path';

import type { AreaPreferences } from '../app/preferences/preference-keys.ts';
import type { Host, HostArea } from '../area.ts';
import { type Writing, WRITING_PAGE_CHANNELS, type WritingSender } from './contract.ts';
import { createComposerAdapter } from './editors/composer-adapter.ts';
import { createPageAdapter, frameChannel } from './editors/page-adapter.ts';
import { type ActiveWriting, answerComposers, answerPages, answerPanel } from './panel/messages.ts';
import { createWritingPanelHost } from './panel/panel-host.ts';
import { createWritingPanel } from './panel/writing-panel.ts';
import { createInputGate } from './policy/input-gate.ts';
import { createWritingRewrite, type WritingRewrite } from './policy/rewrite-service.ts';
import { createSelectionEducation, createSenderContext } from './policy/senders.ts';
import { createWritingControls } from './policy/writing-controls.ts';
import { createWritingPolicy } from './policy/writing-policy.ts';
import { createSettingsFile, createWritingSettings, type WritingSettings } from './policy/writing-settings.ts';

/** How long the runtime may take to rewrite a text. */
const REWRITE_TIMEOUT_MS = 45_000;

export const preferences = { switches: { formAssistanceEnabled: true } } satisfies AreaPreferences;

/** What is made anew for every profile. */
interface ProfileWriting extends ActiveWriting {
  readonly settings: WritingSettings;
  readonly rewrite: WritingRewrite;
}

export function create({ areas, shell, bridge, profile, processes }: Host): HostArea<Writing> {
  let active: ProfileWriting | undefined;
  const inputGate = createInputGate();
  const nextId = () => randomUUID();
  const channel = frameChannel(WRITING_PAGE_CHANNELS);
  const pages = createPageAdapter({ kind: 'page', paragraph: true, limits: '', channel, nextId });
  const composers = createComposerAdapter({ events: bridge.events, nextId });
}
