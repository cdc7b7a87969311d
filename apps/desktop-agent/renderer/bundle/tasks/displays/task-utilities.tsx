import { SurfaceElement } from '../../core/surface-element.tsx';

/** Places between conversation and composer for what a running task shows of its work. */
export function TaskUtilities() {
  return (
    <>
      <SurfaceElement surface="task-result" id="working-activity" className="working-activity" hidden />
      <SurfaceElement
        surface="task-result"
        as="section"
        id="debug-timings"
        className="debug-timings conversation-debug-timings"
        hidden
      />
    </>
  );
}
