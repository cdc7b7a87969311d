import { ChevronsUpDown, CircleUserRound } from 'lucide-preact';
import { useIsShown } from '../core/bundle-area.tsx';
import { SurfaceButton } from '../core/surface-button.tsx';
import { SurfaceElement } from '../core/surface-element.tsx';
import { useWorkspaceView } from '../core/workspace-view.ts';

/** The sidebar's last row. It is drawn once whoever answers its press has shown it. */
export function ProfileMenuButton() {
  const { controlCenterMode = 'closed' } = useWorkspaceView();
  if (!useIsShown('control-center', 'profile-menu-button')) return null;
  return (
    <SurfaceButton
      surface="control-center"
      id="profile-menu-button"
      className="ui-menu-item rail-utility rail-profile"
      data-tooltip="Profile & Control Center"
      aria-haspopup="menu"
      aria-controls="profile-menu"
      aria-expanded={controlCenterMode !== 'closed'}
      aria-current={controlCenterMode === 'persistent' ? 'page' : undefined}
    >
      <span className="visually-hidden">Open profile and Control Center </span>
      <CircleUserRound aria-hidden="true" />
      <span className="rail-utility-text">
        <SurfaceElement surface="control-center" as="strong" id="workspace-profile-name">
          Your profile
        </SurfaceElement>
      </span>
      <ChevronsUpDown className="rail-utility-end" aria-hidden="true" />
    </SurfaceButton>
  );
}
