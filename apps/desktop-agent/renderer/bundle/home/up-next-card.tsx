import { Calendar } from 'lucide-preact';
import { useState } from 'preact/hooks';
import { SurfaceButton } from '../core/surface-button.tsx';
import { SurfaceElement } from '../core/surface-element.tsx';
import { ExpandButton } from './expand-button.tsx';

/** The next meeting of the day, and the rest of them on request. */
export function UpNextCard() {
  const [isExpanded, setExpanded] = useState(false);
  return (
    <SurfaceElement
      surface="calendar"
      as="section"
      id="home-calendar-card"
      className="ui-card home-context-card home-next-card"
      aria-label="Up next"
    >
      <header>
        <Calendar size={16} aria-hidden="true" />
        <h2>Up next</h2>
        <SurfaceElement surface="calendar" as="small" id="home-calendar-count">
          Today
        </SurfaceElement>
        <ExpandButton
          id="home-calendar-expand"
          controls="home-calendar-agenda"
          subject="today’s calendar items"
          isExpanded={isExpanded}
          onToggle={() => setExpanded(!isExpanded)}
        />
      </header>
      <SurfaceElement surface="calendar" id="home-next-meeting" />
      <SurfaceElement
        surface="calendar"
        id="home-calendar-agenda"
        className="home-calendar-agenda"
        role="group"
        aria-label="Today’s calendar items"
        hidden={!isExpanded}
      />
      <footer>
        <SurfaceElement surface="calendar" as="small" id="home-calendar-footer-label">
          Today’s schedule
        </SurfaceElement>
        <SurfaceButton
          surface="calendar"
          id="home-next-action"
          className="ui-button ui-button--quiet ui-button--compact home-calendar-open"
        >
          <Calendar size={14} aria-hidden="true" />
          Open Calendar
        </SurfaceButton>
      </footer>
    </SurfaceElement>
  );
}
