import { ArrowRight, X } from 'lucide-preact';
import { brandText } from '../../core/brand-text.ts';
import { SurfaceButton } from '../../core/surface-button.tsx';
import { SurfaceElement } from '../../core/surface-element.tsx';

/** How a question stands that was asked from beside a page. */
export function AssistantPreview() {
  return (
    <SurfaceElement
      surface="assistantShell"
      as="aside"
      id="assistant-preview"
      className="assistant-preview ui-popover"
      aria-labelledby="assistant-preview-title"
      hidden
    >
      <header>
        <SurfaceElement surface="assistantShell" as="strong" id="assistant-preview-title">
          {brandText('{{BRAND_NAME}}')}
        </SurfaceElement>
        <SurfaceButton
          surface="assistantShell"
          id="assistant-preview-close"
          className="ui-icon-button"
          label="Hide task status"
          title="Hide"
        >
          <X size={16} aria-hidden="true" />
        </SurfaceButton>
      </header>
      <SurfaceElement
        surface="assistantShell"
        as="p"
        id="assistant-preview-request"
        className="assistant-preview-request"
      />
      <SurfaceElement
        surface="assistantShell"
        id="assistant-preview-result"
        className="assistant-preview-result"
        role="status"
        aria-live="polite"
        hidden
      />
      <SurfaceButton
        surface="assistantShell"
        id="assistant-preview-open-task"
        className="ui-button ui-button--secondary primary"
        hidden
      >
        <SurfaceElement surface="assistantShell" as="span" id="assistant-preview-open-task-label">
          Review task
        </SurfaceElement>
        <ArrowRight size={16} aria-hidden="true" />
      </SurfaceButton>
    </SurfaceElement>
  );
}
