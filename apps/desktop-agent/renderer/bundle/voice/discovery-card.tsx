import { AudioLines, X } from 'lucide-preact';
import type { VoiceDiscoveryFeature } from '../../contracts/voice/discovery.ts';
import { Button } from '../core/controls/button.tsx';
import { mountStore } from '../core/mount.tsx';
import './discovery-card.css';

const STATE_KEY = 'orvan.voiceAssistantEducation.v1';

/** Tells once that the voice assistant can be called from any application. */
export function createVoiceDiscovery(): VoiceDiscoveryFeature {
  let openAssistant: () => Promise<unknown> = async () => {};
  const card = mountStore('voice-discovery-root', { isOffered: false, isAllowed: true }, (state) =>
    state.isOffered && state.isAllowed ? <VoiceCard onTry={tryIt} onDismiss={dismiss} /> : null,
  );

  function settle(outcome: 'opened' | 'used' | 'dismissed'): void {
    try {
      localStorage.setItem(STATE_KEY, outcome);
    } catch {}
    card.patch({ isOffered: false });
  }

  function readOutcome(): string {
    try {
      return localStorage.getItem(STATE_KEY) ?? '';
    } catch {
      return '';
    }
  }

  const dismiss = () => settle('dismissed');
  function tryIt(): void {
    settle('opened');
    void openAssistant();
  }

  return {
    createVoiceEducationController(options) {
      openAssistant = options.openAssistant;
      return Object.freeze({
        initialize: () => card.patch({ isOffered: readOutcome() === '' }).isOffered,
        markUsed: () => settle('used'),
      });
    },
    setGuidanceAllowed: (isAllowed) => void card.patch({ isAllowed }),
  };
}

function VoiceCard({ onTry, onDismiss }: { readonly onTry: () => void; readonly onDismiss: () => void }) {
  const isMac = window.orvanBrowser?.platform === 'darwin';
  return (
    <section className="ui-card voice-discovery" aria-labelledby="voice-discovery-caption">
      <AudioLines size={18} aria-hidden="true" />
      <p id="voice-discovery-caption">
        Ask from any app with <kbd>{isMac ? 'Option (⌥) + Space' : 'Ctrl + Alt + Space'}</kbd>
      </p>
      <Button variant="primary" size="compact" aria-label="Try the voice shortcut" onClick={onTry}>
        Try it
      </Button>
      <button
        type="button"
        className="ui-icon-button"
        aria-label="Dismiss Voice Assistant introduction"
        title="Not now"
        onClick={onDismiss}
      >
        <X size={16} aria-hidden="true" />
      </button>
    </section>
  );
}
