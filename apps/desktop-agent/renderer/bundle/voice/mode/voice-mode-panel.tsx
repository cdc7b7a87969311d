import { Minus, X } from 'lucide-preact';
import { brandText } from '../../core/brand-text.ts';
import { DictationButton } from '../../core/controls/dictation-button.tsx';
import { SurfaceButton } from '../../core/surface-button.tsx';
import { SurfaceElement } from '../../core/surface-element.tsx';
import './voice-mode.css';

const surface = 'voiceMode';
const WAVE = ['0ms', '120ms', '240ms', '120ms', '0ms'];

/** The panel "Ask by voice". It keeps no state: all of it stands in its surface. */
export function VoiceModePanel() {
  return (
    <SurfaceElement
      surface={surface}
      as="section"
      id="voice-mode-panel"
      className="voice-mode-panel"
      aria-labelledby="voice-mode-title"
      hidden
    >
      <div className="voice-mode-card" role="dialog" aria-modal="false" aria-labelledby="voice-mode-title">
        <header className="voice-mode-header">
          <strong id="voice-mode-title">Ask by voice</strong>
          <SurfaceElement surface={surface} as="span" id="voice-mode-live" className="pill" hidden>
            Voice mode on
          </SurfaceElement>
          <SurfaceButton
            surface={surface}
            id="voice-mode-hide"
            className="ui-icon-button voice-mode-window-control"
            label="Minimize Ask by voice"
            title="Minimize"
          >
            <Minus size={16} aria-hidden="true" />
          </SurfaceButton>
          <SurfaceButton
            surface={surface}
            id="voice-mode-close"
            className="ui-icon-button voice-mode-window-control is-close"
            label="End voice conversation"
            title="End"
          >
            <X size={16} aria-hidden="true" />
          </SurfaceButton>
        </header>
        <SurfaceElement surface={surface} id="voice-mode-proposal" className="voice-mode-proposal" hidden />
        <VoiceModeForm />
      </div>
    </SurfaceElement>
  );
}

function VoiceModeForm() {
  return (
    <SurfaceElement surface={surface} as="form" id="voice-mode-form" className="voice-mode-form">
      <span className="voice-mode-orb" aria-hidden="true">
        {WAVE.map((delay, bar) => (
          <i key={bar} style={{ '--wave-delay': delay }} />
        ))}
      </span>
      <div className="voice-mode-text">
        <SurfaceElement surface={surface} as="strong" id="voice-mode-status" role="status" aria-live="polite">
          Ready to listen
        </SurfaceElement>
        <SurfaceElement surface={surface} id="voice-mode-copy" className="voice-mode-copy" />
        <div className="voice-mode-request">
          <span>You asked</span>
          <SurfaceElement
            surface={surface}
            as="input"
            id="voice-mode-command"
            type="text"
            readOnly
            autocomplete="off"
            placeholder={brandText('Say what you would like {{BRAND_NAME}} to do')}
            aria-label="Voice task transcript"
          />
        </div>
      </div>
      <div className="voice-mode-controls">
        {/* First, so that no other button moves to its place when it goes. */}
        <SurfaceButton
          surface={surface}
          id="voice-mode-stop-audio"
          className="ui-button ui-button--secondary"
          hidden
        >
          Stop audio
        </SurfaceButton>
        <SurfaceButton
          surface={surface}
          id="voice-mode-cancel"
          className="ui-button ui-button--secondary voice-mode-cancel"
          label="End voice mode"
        >
          End
        </SurfaceButton>
        <DictationButton
          surface={surface}
          id="voice-mode-record"
          label="Start listening"
          title="Start listening"
        />
        <SurfaceButton
          surface={surface}
          id="voice-mode-open-task"
          className="ui-button ui-button--secondary"
          hidden
        >
          Open task
        </SurfaceButton>
        <SurfaceButton
          surface={surface}
          id="voice-mode-retry"
          className="ui-button ui-button--primary primary"
          hidden
        >
          Ask again
        </SurfaceButton>
      </div>
    </SurfaceElement>
  );
}
