import { ArrowLeft, Ellipsis, HatGlasses, PanelLeftClose } from 'lucide-preact';
import { brandText } from '../core/brand-text.ts';
import { SurfaceButton } from '../core/surface-button.tsx';
import { SurfaceElement } from '../core/surface-element.tsx';
import './task-header.css';

const NOT_SAVED = 'This task and its browser session are not saved in {{BRAND_NAME}}';

/** What the task is called, who works on it and how it stands; drawn inside the task's own header. */
export function TaskHeader() {
  return (
    <>
      <SurfaceButton surface="taskHeader" id="header-new-task" className="back-button" label="Back to home">
        <ArrowLeft size={16} aria-hidden="true" />
        <SurfaceElement surface="taskHeader" as="span" id="header-back-label" className="back-button-label">
          Home
        </SurfaceElement>
      </SurfaceButton>
      <div className="task-heading">
        <SurfaceElement surface="taskHeader" as="h1" id="task-title" dir="auto" tabIndex={-1}>
          New task
        </SurfaceElement>
        <TaskFacts />
      </div>
      <div className="task-header-actions">
        <SurfaceElement surface="taskHeader" as="span" id="task-state" className="pill">
          Ready
        </SurfaceElement>
        <div id="task-chat-teach-root" />
        <div id="task-domain-threads-root" />
        <SurfaceButton
          surface="taskHeader"
          id="task-options-trigger"
          className="ui-icon-button response-copy-action task-options-trigger"
          label="Task options"
          aria-haspopup="menu"
          aria-controls="task-history-context-menu"
          aria-expanded="false"
        >
          <Ellipsis size={18} aria-hidden="true" />
        </SurfaceButton>
        <SurfaceButton
          surface="taskHeader"
          id="task-chat-collapse"
          className="ui-icon-button"
          label="Close chat"
        >
          <PanelLeftClose size={18} aria-hidden="true" />
        </SurfaceButton>
      </div>
    </>
  );
}

function TaskFacts() {
  return (
    <p className="task-facts">
      <SurfaceElement
        surface="taskHeader"
        as="span"
        id="task-agent-name"
        className="task-agent-name"
        hidden
      />
      <SurfaceElement
        surface="taskHeader"
        as="span"
        id="task-private-indicator"
        className="task-private-indicator"
        title={brandText(NOT_SAVED)}
        hidden
      >
        <HatGlasses size={14} aria-hidden="true" />
        Private · not saved
      </SurfaceElement>
      <span>
        {'Started '}
        <SurfaceElement surface="taskHeader" as="time" id="started-at">
          --:--
        </SurfaceElement>
      </span>
      <SurfaceElement surface="taskHeader" as="span" id="duration" hidden />
      <SurfaceElement surface="taskHeader" as="span" id="runtime-state">
        Connecting
      </SurfaceElement>
    </p>
  );
}
