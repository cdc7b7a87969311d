import { Check, ChevronRight, Music, Pause, Play, Settings2, SkipBack, SkipForward } from 'lucide-preact';
import { useIsShown } from '../../core/bundle-area.tsx';
import { besideSidebar } from '../../core/popover/beside-sidebar.ts';
import { Popover } from '../../core/popover/popover.tsx';
import { SurfaceButton } from '../../core/surface-button.tsx';
import { SurfaceElement } from '../../core/surface-element.tsx';
import { surfaceState } from '../../core/surface-state.ts';
import { useSubscription } from '../../core/use-subscription.ts';
import '../utilities.css';

const music = { surface: 'music' } as const;
const opensPopover = { ...music, 'aria-controls': 'music-provider-popover', 'aria-expanded': false } as const;

/** The Music row of the sidebar. Like the others here, the music feature drives it through its surface. */
export function SidebarMedia() {
  return (
    <SurfaceElement {...music} id="sidebar-media" className="rail-media">
      <SurfaceButton
        {...opensPopover}
        id="sidebar-media-open"
        className="ui-menu-item rail-utility rail-media-open"
        title="Open music player"
      >
        <Music aria-hidden="true" />
        <span className="rail-utility-text">
          <strong>Music</strong>
          <SurfaceElement {...music} as="small" id="sidebar-media-status">
            Set up
          </SurfaceElement>
          <SurfaceElement
            {...music}
            as="small"
            id="sidebar-media-open-option"
            className="rail-media-open-option"
          >
            Set up music
          </SurfaceElement>
        </span>
      </SurfaceButton>
      <SurfaceButton
        {...music}
        id="sidebar-media-previous"
        className="ui-icon-button"
        label="Previous track"
        hidden
      >
        <SkipBack aria-hidden="true" />
      </SurfaceButton>
      <SurfaceButton
        {...opensPopover}
        id="sidebar-media-toggle"
        className="ui-icon-button"
        label="Set up music"
      >
        <Pause className="media-pause-mark" aria-hidden="true" />
        <Play className="media-play-mark" aria-hidden="true" />
      </SurfaceButton>
      <SurfaceButton {...music} id="sidebar-media-next" className="ui-icon-button" label="Next track" hidden>
        <SkipForward aria-hidden="true" />
      </SurfaceButton>
      <SurfaceButton
        {...opensPopover}
        id="music-provider-change"
        className="ui-icon-button"
        label="Music player"
        hidden
      >
        <Settings2 aria-hidden="true" />
      </SurfaceButton>
    </SurfaceElement>
  );
}

export function MediaToggle() {
  return (
    <SurfaceButton
      {...opensPopover}
      id="media-toggle"
      className="ui-button ui-button--tab ui-button--compact toolbar-tool media-tool"
      title="Set up music"
    >
      Music
      <SurfaceElement {...music} as="strong" id="media-status">
        Set up
      </SurfaceElement>
    </SurfaceButton>
  );
}

export function MusicProviderPopover() {
  const controls = surfaceState('music');
  const isInSidebar = useSubscription(
    (listener) => controls.subscribe('music-provider-popover', listener),
    () => controls.get('music-provider-popover').classes?.['is-sidebar-anchored'],
    [controls],
  );
  return (
    <Popover
      open={useIsShown('music', 'music-provider-popover')}
      anchor={isInSidebar ? 'sidebar-media' : 'media-toggle'}
      placement={isInSidebar ? besideSidebar() : 'bottom-end'}
      role="dialog"
      aria-label="Music player"
      onDismiss={() => controls.patch('music-provider-popover', { hidden: true })}
    >
      <SurfaceElement
        {...music}
        id="music-provider-popover"
        className="utility-popover music-provider-popover"
        hidden
      >
        <SurfaceElement {...music} as="strong" id="music-provider-heading">
          Music player
        </SurfaceElement>
        <p>Play YouTube Music in the background using your signed-in account.</p>
        <SurfaceElement {...music} id="music-provider-options" role="group" aria-label="Music player">
          <SurfaceButton
            {...music}
            id="music-provider-youtube_music"
            className="ui-menu-item"
            data-music-provider="youtube_music"
          >
            <span className="rail-utility-text">
              <strong>YouTube Music</strong>
              <small>music.youtube.com</small>
            </span>
            <ChevronRight aria-hidden="true" />
          </SurfaceButton>
        </SurfaceElement>
        <SurfaceElement
          {...music}
          id="music-provider-confirmation"
          className="utility-block"
          role="status"
          hidden
        >
          <Check aria-hidden="true" />
          <SurfaceElement {...music} as="strong" id="music-provider-confirmation-title">
            Music is ready
          </SurfaceElement>
          <SurfaceElement {...music} as="p" id="music-provider-confirmation-copy">
            Use the Music control in the sidebar to start listening.
          </SurfaceElement>
          <div className="ui-actions">
            <SurfaceButton {...music} id="music-provider-open-now" className="ui-button ui-button--secondary">
              Open YouTube Music
            </SurfaceButton>
            <SurfaceButton {...music} id="music-provider-play-now" className="ui-button ui-button--primary">
              Play now
            </SurfaceButton>
          </div>
        </SurfaceElement>
      </SurfaceElement>
    </Popover>
  );
}
